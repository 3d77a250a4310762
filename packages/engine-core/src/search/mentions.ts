import { stat } from 'node:fs/promises'
import { relative, resolve } from 'node:path'
import { isPathInside, toSlashes } from '@loomdesk/engine-shared'
import { getFileIndex, type FileIndex } from '../workspace-index/index.ts'

/** A limit that is missing or 0 does not apply; the two on sizes apply together. */
export interface MentionOptions {
  maxFiles?: number
  maxFileBytes?: number
  maxTotalBytes?: number
  /** How old the list of files may be. */
  ttlMs?: number
}

export interface EnrichedPrompt {
  /** As it was given: whoever sends it attaches the files. */
  prompt: string
  mentions: string[]
  /** Relative to the base folder, with "/". */
  matchedFiles: string[]
  ignoredMentions: string[]
}

/** Finds the files that a person names in a prompt, such as "@src/main.ts". */
export async function enrichPromptWithMentions(
  prompt: string,
  baseFolder: string,
  { maxFiles = 0, maxFileBytes = 0, maxTotalBytes = 0, ttlMs }: MentionOptions = {},
): Promise<EnrichedPrompt> {
  const mentions = extractMentionTokens(prompt)
  const enriched: EnrichedPrompt = { prompt, mentions, matchedFiles: [], ignoredMentions: [] }
  if (mentions.length === 0) return enriched

  const files = new Set(await getFileIndex(baseFolder, { ttlMs }).catch((): FileIndex => []))
  const { matchedFiles, ignoredMentions } = enriched
  const limitsBytes = maxFileBytes > 0 && maxTotalBytes > 0
  // Each file counts as the largest allowed one, so what fits does not depend on what the files hold.
  const mostFiles = Math.min(maxFiles || Infinity, limitsBytes ? Math.floor(maxTotalBytes / maxFileBytes) : Infinity)
  for (const mention of mentions) {
    const path = normalizeMentionPath(mention, baseFolder)
    const isAccepted =
      matchedFiles.length < mostFiles &&
      path !== undefined &&
      files.has(path) &&
      (!limitsBytes || (await isFile(resolve(baseFolder, path))))
    if (isAccepted) matchedFiles.push(path)
    else ignoredMentions.push(mention)
  }
  return enriched
}

/**
 * The words behind an "@", each once, without the end of the sentence. What stands between two double quotes is one word, as
 * it is.
 */
function extractMentionTokens(text: string): string[] {
  const tokens = Array.from(
    text.matchAll(/(?<!\S)@(?:"([^"\n]+)"|(\S+))/g),
    ([, quoted, word = '']) => quoted?.trim() ?? word.replace(/^["'`<“‘«]+/, '').replace(/[.,;:!?…"'`>”’»)\]}]+$/, ''),
  )
  return [...new Set(tokens)].filter((token) => token !== '' && !token.includes('@'))
}

/** Nothing for a path that leads out of the folder. */
function normalizeMentionPath(token: string, baseFolder: string): string | undefined {
  const path = resolve(baseFolder, token.replaceAll('\\', '/'))
  return isPathInside(baseFolder, path) ? toSlashes(relative(baseFolder, path)) : undefined
}

async function isFile(path: string): Promise<boolean> {
  return stat(path).then(
    (found) => found.isFile(),
    () => false,
  )
}
