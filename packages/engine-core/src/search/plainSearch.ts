import { lstat, readFile } from 'node:fs/promises'
import { join, posix } from 'node:path'
import { DEFAULT_EXCLUDE_DIRS, getFileIndex } from '../workspace-index/index.ts'
import { excerptLine, type SearchMatch } from './searchReport.ts'
import { withinTime } from './withinTime.ts'

const MAX_DEPTH = 20
const MAX_FILE_BYTES = 1024 * 1024

/** Texts that people write. Ripgrep looks into the files themselves to tell texts from other data. */
const textExtensions: ReadonlySet<string> = new Set(
  (
    'adoc astro bash bat c cc cfg clj cmake conf cpp cs css csv cxx dart el erl ex exs fs go gradle graphql groovy h ' +
    'hbs hcl hpp hrl hs htm html ini java jl js json json5 jsonc jsx kt kts less lua m markdown md mdx mjs mm mts cjs ' +
    'cts nix org php pl pm properties proto ps1 pug py pyi r rb rs rst sass scala scss sh sol sql svelte svg swift tex ' +
    'tf toml ts tsx txt vb vue xml yaml yml zig zsh'
  ).split(' '),
)

/** The search for machines without ripgrep: slower, with JavaScript's regular expressions, and only over usual texts. */
export async function* searchWithoutRipgrep(
  query: string,
  cwd: string,
  signal?: AbortSignal,
): AsyncGenerator<SearchMatch> {
  const expression = new RegExp(query)
  for (const path of await getFileIndex(cwd)) {
    signal?.throwIfAborted()
    if (!shouldIncludeFile(path, DEFAULT_EXCLUDE_DIRS, textExtensions, MAX_DEPTH)) continue
    const text = await readText(join(cwd, path))
    yield* withinTime(() => findLines(path, text, expression))
  }
}

/** Whether the search looks into a file, judged by its relative path alone. */
function shouldIncludeFile(
  path: string,
  excludedFolders: ReadonlySet<string>,
  includedExtensions: ReadonlySet<string>,
  maxDepth: number,
): boolean {
  const folders = path.split('/')
  const name = folders.pop() ?? ''
  if (folders.length > maxDepth || folders.some((folder) => excludedFolders.has(folder))) return false
  const extension = posix.extname(name).slice(1).toLowerCase()
  return extension === '' ? !name.startsWith('.') : includedExtensions.has(extension)
}

/** Nothing for a file that is too large, or that has gone or become a link since it was listed. */
async function readText(path: string): Promise<string> {
  try {
    const file = await lstat(path)
    return file.isFile() && file.size <= MAX_FILE_BYTES ? await readFile(path, 'utf8') : ''
  } catch {
    return ''
  }
}

function findLines(path: string, text: string, expression: RegExp): SearchMatch[] {
  return text.split('\n').flatMap((line, index) => {
    const match = expression.exec(line)
    return match ? [{ path, line: index + 1, text: excerptLine(line, match.index) }] : []
  })
}
