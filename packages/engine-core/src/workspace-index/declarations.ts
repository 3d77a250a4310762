import { extname } from 'node:path'
import { findRipgrep, runRipgrep } from '../ripgrep/index.ts'

/** The languages whose declarations begin with a word that says so, by the endings of their files. */
export const DECLARING_LANGUAGES: Readonly<Record<string, readonly string[]>> = {
  c: ['.c', '.h'],
  cpp: ['.cc', '.cpp', '.cxx', '.hh', '.hpp'],
  csharp: ['.cs'],
  dart: ['.dart'],
  elixir: ['.ex', '.exs'],
  go: ['.go'],
  java: ['.java'],
  javascript: ['.cjs', '.js', '.jsx', '.mjs'],
  kotlin: ['.kt', '.kts'],
  lua: ['.lua'],
  perl: ['.pl', '.pm'],
  php: ['.php'],
  python: ['.py', '.pyi'],
  ruby: ['.rb'],
  rust: ['.rs'],
  scala: ['.scala'],
  svelte: ['.svelte'],
  swift: ['.swift'],
  typescript: ['.cts', '.mts', '.ts', '.tsx'],
  vue: ['.vue'],
  zig: ['.zig'],
}

export interface DeclaredSymbol {
  name: string
  /** The word that declares it, such as "class" or "def". */
  kind: string
  /** Counted from 1. */
  line: number
  exported: boolean
}

const modifiers =
  'abstract|async|const|data|declare|default|extern|final|inline|internal|local|open|override|partial|private|protected|sealed|static|suspend|unsafe|virtual'
const kinds =
  'class|interface|enum(?: class| struct)?|struct|union|trait|protocol|extension|record|object|module|mod|namespace|type|typedef|def|defp|defmodule|defmacro|fn|fun|func|function|sub'

const NAME = String.raw`([\p{L}_$][\p{L}\p{N}_$]*)`
/** Both ripgrep and JavaScript read them. Their groups are the word for exported, the kind and the name. */
const patterns = [
  String.raw`^[ \t]*(?:(export|pub|public)(?:\([^)]*\))?[ \t]+)?(?:(?:${modifiers})[ \t]+)*(${kinds})[ \t]+(?:\([^)]*\)[ \t]*)?(?:self\.)?${NAME}`,
  // Those inside of functions are of no use to anybody else.
  String.raw`^(?:(export|pub|public)[ \t]+)?(?:declare[ \t]+)?(const|let|static|val|var)[ \t]+(?:mut[ \t]+)?${NAME}`,
]
const expressions = patterns.map((pattern) => new RegExp(pattern, 'u'))

const extensions = new Set(Object.values(DECLARING_LANGUAGES).flat())
const globs = [...extensions].map((extension) => `--glob=*${extension}`)

export function canDeclare(path: string): boolean {
  return extensions.has(extname(path))
}

/** Reads what the sources of a folder declare, or some of its files, in no particular order of files. */
export async function* readDeclarations(
  cwd: string,
  files: readonly string[] = [],
): AsyncGenerator<DeclaredSymbol & { path: string }> {
  const ripgrep = await findRipgrep()
  if (!ripgrep) throw new Error('Declarations are looked up with ripgrep, which does not run on this machine.')
  const args = ['--no-heading', '--with-filename', '--line-number', '--only-matching', '--color=never', ...globs]
  const run = runRipgrep(ripgrep, [...args, ...patterns.flatMap((pattern) => ['-e', pattern]), '--', ...files], {
    cwd,
    separator: '\n',
  })
  for await (const records of run) {
    for (const record of records) {
      const [, path, line, text = ''] = /^([^\0]+)\0(\d+):(.*)$/s.exec(record) ?? []
      const [, exported, kind, name] = expressions.map((one) => one.exec(text)).find((match) => match) ?? []
      if (path === undefined || kind === undefined || name === undefined) continue
      yield { path, name, kind, line: Number(line), exported: exported !== undefined }
    }
  }
}
