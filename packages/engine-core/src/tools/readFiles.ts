import { createTool, isRecord, type AgentTool, withoutNulls } from '@loomdesk/engine-shared'
import { z } from 'zod'
import { findFileTargets, pathFields } from '../access/index.ts'
import type { FileReadExecutor } from '../files/index.ts'
import { readOnlyDeclaration, type DeclareTool, type ToolConfiguration } from './toolConfiguration.ts'
import { reportOperation, runWithin } from './toolOperation.ts'

// Approvals go by the first field that names a path. Strict objects leave no second one that would be read instead.
const readFilesInputSchema = z.strictObject({
  files: z
    .array(
      z.strictObject({
        path: z.string().min(1).describe('Absolute, or relative to the workspace root.'),
        start_line: z.coerce.number().optional().describe('The first line to read, counted from 1.'),
        end_line: z.coerce.number().optional().describe('The last line to read.'),
      }),
    )
    .min(1),
})

const NOTEBOOK_HINT =
  'The tool workspace_notebook reads and edits notebooks by their cells, without the data of pictures.'

export const declareReadFiles: DeclareTool = (cwd) => ({
  ...readOnlyDeclaration,
  targets: (input) => findFileTargets(input, 'read', cwd),
})

/** With `hasNotebookTool`, who reads a notebook as text learns of the tool that leaves out the data of its pictures. */
export function createReadFilesTool(
  readFile: FileReadExecutor,
  { cwd = process.cwd(), fileReadTimeoutMs = 10_000 }: ToolConfiguration = {},
  { hasNotebookTool = false } = {},
): AgentTool {
  return createTool({
    name: 'read_files',
    description:
      'Read text files and images of the workspace, whole or only some of their lines. Each line is shown as "<number> | <text>"; the number and the bar are not part of the file. Read several files in one call, and call this tool in the same response as other independent tool calls. Of a long file, read only the lines that you need.',
    inputSchema: readFilesInputSchema,
    mendInput: toRequests,
    declaration: declareReadFiles(cwd),
    timeoutMs: fileReadTimeoutMs,
    maxRetries: 1,
    execute({ files }, context) {
      const runs = files.map(async (file) => {
        const work = runWithin('File read', fileReadTimeoutMs, context, (bounded) => readFile(file, cwd, bounded))
        const report = await reportOperation(file.path, 'File read failed', work)
        const isNotebook = hasNotebookTool && file.path.toLowerCase().endsWith('.ipynb')
        return report.success && isNotebook ? { hint: NOTEBOOK_HINT, ...report } : report
      })
      return Promise.all(runs)
    },
  })
}

/** Brings the shorter forms of the input into the one that the model was shown: a bare list, and plain paths. */
function toRequests(input: unknown): unknown {
  const merged = coalesceOrphanReadRanges(input)
  const given = isRecord(merged) ? merged : { files: merged }
  const { [listField(given)]: list, ...rest } = given
  const files = Array.isArray(list) ? list.map((entry) => (typeof entry === 'string' ? { path: entry } : entry)) : list
  return { ...rest, files: withoutNulls(files) }
}

function listField(input: object): 'files' | 'paths' {
  return 'files' in input ? 'files' : 'paths'
}

/** Some models send the lines to read as an entry of their own, behind the file that they mean. */
function coalesceOrphanReadRanges(input: unknown): unknown {
  if (Array.isArray(input)) return coalesceOrphanReadRangeEntries(input)
  if (!isRecord(input)) return input
  const field = listField(input)
  const entries = input[field]
  return Array.isArray(entries) ? { ...input, [field]: coalesceOrphanReadRangeEntries(entries) } : input
}

function coalesceOrphanReadRangeEntries(entries: readonly unknown[]): unknown[] {
  const merged: unknown[] = []
  for (const entry of entries) {
    const last = merged.at(-1)
    const file = typeof last === 'string' ? { path: last } : last
    const isMeant =
      isOrphanRange(entry) && isRecord(file) && 'path' in file && !Object.keys(entry).some((key) => key in file)
    if (isMeant) merged.splice(-1, 1, { ...file, ...entry })
    else merged.push(entry)
  }
  return merged
}

function isOrphanRange(entry: unknown): entry is Record<string, unknown> {
  if (!isRecord(entry) || pathFields.some((name) => name in entry)) return false
  return 'start_line' in entry || 'end_line' in entry
}
