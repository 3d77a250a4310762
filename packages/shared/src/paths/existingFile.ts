import { readdir, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'

/**
 * Finds the file that somebody means when the name they wrote differs from the stored one in characters that look
 * alike, as in the names of macOS screenshots. Answers nothing when there is no such file.
 */
export async function resolveExistingFilePath(filePath: string): Promise<string | undefined> {
  const decomposed = tryNFDVariant(filePath)
  const spellings = new Set([
    filePath,
    tryMacOSAmPmVariant(filePath),
    decomposed,
    tryCurlyApostropheVariant(filePath),
    tryCurlyApostropheVariant(decomposed),
  ])
  for (const path of spellings) {
    if (await exists(path)) return path
  }
  return scanDirForCanonicalMatch(filePath)
}

/** Finds the first file in the same folder whose name differs only in its white space. */
async function scanDirForCanonicalMatch(filePath: string): Promise<string | undefined> {
  const folder = dirname(filePath)
  const wanted = collapseUnicodeWhitespace(basename(filePath))
  const names = await readdir(folder).catch(() => [])
  const name = names.find((candidate) => collapseUnicodeWhitespace(candidate) === wanted)
  return name === undefined ? undefined : join(folder, name)
}

/** macOS puts a narrow no-break space before AM and PM. */
function tryMacOSAmPmVariant(path: string): string {
  return join(dirname(path), basename(path).replaceAll(/ (?=[AP]M\b)/g, '\u202f'))
}

/** macOS file systems may store accented letters as letter and accent. */
function tryNFDVariant(path: string): string {
  return path.normalize('NFD')
}

function tryCurlyApostropheVariant(path: string): string {
  return path.replaceAll("'", '\u2019')
}

function collapseUnicodeWhitespace(name: string): string {
  return name.replaceAll(/\s+/g, ' ')
}

async function exists(path: string): Promise<boolean> {
  return stat(path).then(
    () => true,
    () => false,
  )
}
