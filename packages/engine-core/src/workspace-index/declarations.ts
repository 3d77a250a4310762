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
  'abstract|async|const|data|declare|default|extern|final|inline|internal|local|open|override|partial|private|protected|sealed|static|suspend|typedef|unsafe|virtual'
const kinds =
  'class|interface|enum(?: class| struct)?|struct|union|trait|protocol|extension|record|object|module|mod|namespace|type|typedef|def|defp|defmodule|defmacro|fn|fun|func|function|sub'

const NAME = String.raw`([\p{L}_$][\p{L}\p{N}_$]*)`
/** Both ripgrep and JavaScript read them. Their groups are the word for exported, the kind, the name and what follows it. */
const patterns = [
  String.raw`^[ \t]*(?:(export|pub|public)(?:\([^)]*\))?[ \t]+)?(?:(?:${modifiers})[ \t]+)*(${kinds})[ \t]+(?:\([^)]*\)[ \t]*)?(?:self\.)?${NAME}([ \t]*=)?`,
  // Only at the start of a line: local variables of functions are no symbols.
  String.raw`^(?:(export|pub|public)[ \t]+)?(?:declare[ \t]+)?((?:(?:const|static)[ \t]+)?(?:let|val|var)|const|static)[ \t]+(?:mut[ \t]+)?${NAME}([ \t]*=)?`,
]
const expressions = patterns.map((pattern) => new RegExp(pattern, 'u'))

/** In C and C++, no word declares a function: its name follows a type or a class, and "(" follows the name. */
const functionPattern = String.raw`^[\p{L}_][\p{L}\p{N}_:<>,*&~ \t]*[ \t*&:~]${NAME}[ \t]*\((?:[^*]|$)`
const functionExpression = new RegExp(functionPattern, 'u')
const functionExtensions = new Set([DECLARING_LANGUAGES.c, DECLARING_LANGUAGES.cpp].flat())

/** Here the type comes before the name: "const int max = 3". Only what "=" follows is a name: "const max = 3". */
const { c, cpp, csharp, dart, java } = DECLARING_LANGUAGES
const typeFirstExtensions = new Set([c, cpp, csharp, dart, java].flat())
const kindsBeforeTypes = new Set(['const', 'static', 'typedef'])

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
  const run = runRipgrep(
    ripgrep,
    [...args, ...[functionPattern, ...patterns].flatMap((pattern) => ['-e', pattern]), '--', ...files],
    {
      cwd,
      separator: '\n',
    },
  )
  for await (const records of run) {
    for (const record of records) {
      const [, path, line, text = ''] = /^([^\0]+)\0(\d+):(.*)$/s.exec(record) ?? []
      const symbol = path === undefined ? undefined : parseDeclaration(extname(path), text)
      if (path !== undefined && symbol) yield { path, ...symbol, line: Number(line) }
    }
  }
}

function parseDeclaration(extension: string, text: string): Omit<DeclaredSymbol, 'line'> | undefined {
  const functionName = functionExtensions.has(extension) ? functionExpression.exec(text)?.[1] : undefined
  if (functionName !== undefined) return { name: functionName, kind: 'function', exported: false }
  const [, exported, kind, name, equals] = expressions.map((one) => one.exec(text)).find((match) => match) ?? []
  if (kind === undefined || name === undefined) return undefined
  if (equals === undefined && typeFirstExtensions.has(extension) && kindsBeforeTypes.has(kind)) return undefined
  return { name, kind, exported: exported !== undefined }
}
