/*
 * Finds the files that a summary wants kept open and packs their present contents into one user
 * message that stands behind the summary. Names in the summary are matched against paths known
 * from the conversation, and only those known paths are returned. The builder then tries the paths
 * it is given in their order and sorts each into one of three lists: included, omitted or
 * unreadable.
 */
import {
  createMessageId,
  type EngineLogger,
  estimateTokens,
  formatError,
  leveledLog,
  type ProviderMessage,
} from '@loomdesk/engine-shared'

interface FileReinjectionOptions {
  /** In the order of preference. */
  paths: readonly string[]
  /**
   * Counts contents and paths alone; headings, fences and the lists of files left out come on top.
   */
  budgetTokens: number
  /** Fails for what is no text, or is gone. */
  loadFileContent: (path: string) => Promise<string>
  logger?: EngineLogger
}

const HEADING = 'Files from before the summary, re-attached at their CURRENT contents:'
const OMITTED = 'Not re-attached (over the context budget), re-read them if you need them:'
const UNREADABLE = 'Touched earlier but not readable now (moved, deleted, binary or too large):'

/** The candidates that the section "Keep Open" of a summary names, in its order. */
export function extractKeepOpenFiles(summary: string, candidates: readonly string[]): string[] {
  const lines = summary.split('\n').map((line) => line.trim())
  const start = lines.findIndex((line) => /^##\s*keep open$/i.test(line))
  if (start === -1) return []
  const end = lines.findIndex((line, index) => index > start && /^##\s/.test(line))
  // List marks go first: "- 1) ./src/b.ts" is left as "/src/b.ts", since the pattern takes the dot
  // but not the slash.
  const named = lines
    .slice(start + 1, end === -1 ? undefined : end)
    .map((line) =>
      line
        .replaceAll('`', '')
        .replace(/^[-*\d.)\s]+/, '')
        .trim(),
    )
    .filter((line) => line !== '' && !/^(?:none|ninguno|ninguna|n\/a)\b/i.test(line))
  // Either may be the longer one: "/src/b.ts" ends with "src/b.ts", and "src/a.ts" ends with
  // "a.ts". Where several candidates fit, the first wins, so their order matters.
  const found = named.map((line) => candidates.find((path) => line.endsWith(path) || path.endsWith(line)))
  return [...new Set(found.filter((path) => path !== undefined))]
}

/** Gives the agent the files it worked on as they are now. Nothing without files or room for them. */
export async function buildFileReinjectionMessage({
  paths,
  budgetTokens,
  loadFileContent,
  logger,
}: FileReinjectionOptions): Promise<ProviderMessage | undefined> {
  if (paths.length === 0 || budgetTokens <= 0) return undefined
  const included: { path: string; content: string }[] = []
  const omittedFiles: string[] = []
  const unreadableFiles: string[] = []
  let tokensUsed = 0
  for (const path of paths) {
    try {
      // One after the other, since few of them fit.
      // oxlint-disable-next-line no-await-in-loop
      const content = await loadFileContent(path)
      const cost = estimateTokens(content.length + path.length)
      // A file that does not fit uses up nothing and the loop goes on: with room for 100 and costs
      // of 60, 50 and 40, the first and third are included.
      if (tokensUsed + cost > budgetTokens) {
        omittedFiles.push(path)
      } else {
        tokensUsed += cost
        included.push({ path, content })
      }
    } catch (error) {
      unreadableFiles.push(path)
      leveledLog(logger, 'debug', 'Skipped file during compaction reinjection', { path, error: formatError(error) })
    }
  }
  const parts = [
    HEADING,
    ...included.map(({ path, content }) => `### ${path}\n\n\`\`\`\n${content}\n\`\`\``),
    ...listPaths(OMITTED, omittedFiles),
    ...listPaths(UNREADABLE, unreadableFiles),
  ]
  const includedFiles = included.map(({ path }) => path)
  // Returned even if no file could be included, so the agent still learns which ones are missing.
  return {
    id: createMessageId(),
    role: 'user',
    content: parts.join('\n\n'),
    ts: Date.now(),
    metadata: { kind: 'compaction_file_reinjection', includedFiles, omittedFiles, unreadableFiles, tokensUsed },
  }
}

function listPaths(title: string, paths: readonly string[]): string[] {
  return paths.length > 0 ? [[title, ...paths.map((path) => `- ${path}`)].join('\n')] : []
}
