/*
 * Offers the agent two tools that understand a file's structure: one puts questions to a language
 * service, the other reads and edits notebooks cell by cell. Both pass the checked input, the
 * workspace folder and the context from `runWithin` to an executor supplied from outside. They
 * differ in what they declare: the language tool is read-only throughout, while the notebook tool
 * decides between reading and writing from the input of each call.
 */
import { createTool, isRecord, type AgentTool, type AgentToolContext } from '@loomdesk/engine-shared'
import { z } from 'zod'
import { findFileTargets } from '../access/index.ts'
import { readOnlyDeclaration, type DeclareTool, type ToolConfiguration } from './toolConfiguration.ts'
import { runWithin } from './toolOperation.ts'

/**
 * One flat schema serves three operations, so fields that a single operation needs are optional. A
 * `references` call without `line` or `character` passes, and the executor has to deal with it.
 */
const lspInputSchema = z.object({
  operation: z.enum(['diagnostics', 'symbols', 'references']),
  path: z.string().min(1).describe('The source file, relative to the workspace root; for symbols also a folder.'),
  line: z
    .number()
    .optional()
    .describe('For references: the zero-based line of the name. All lines in the results are zero-based, too.'),
  character: z.number().optional().describe('For references: the zero-based position in that line.'),
  query: z.string().optional().describe('For symbols: only those whose name contains it.'),
})

type WorkspaceLspInput = z.output<typeof lspInputSchema>
export type LspExecutor = (input: WorkspaceLspInput, cwd: string, context: AgentToolContext) => Promise<unknown>

export const declareWorkspaceLsp: DeclareTool = (cwd) => ({
  ...readOnlyDeclaration,
  targets: (input) => findFileTargets(input, 'read', cwd),
})

export function createWorkspaceLspTool(
  execute: LspExecutor,
  { cwd = process.cwd(), searchTimeoutMs = 30_000 }: ToolConfiguration = {},
): AgentTool {
  // The search limit serves twice, as the tool's own limit and as the bound on the executor's
  // work, so both change together. If it is left out, both are 30 seconds.
  return createTool({
    name: 'workspace_lsp',
    description:
      'Inspect a source file through the workspace language service. Use diagnostics for compiler errors, symbols for declarations, or references for usages. This is read-only and scoped to the current session workspace.',
    inputSchema: lspInputSchema,
    declaration: declareWorkspaceLsp(cwd),
    timeoutMs: searchTimeoutMs,
    maxRetries: 1,
    execute: (input, context) =>
      runWithin('Language service', searchTimeoutMs, context, (bounded) => execute(input, cwd, bounded)),
  })
}

/**
 * As above, the schema does not link fields to operations: `update_cell` without `cellIndex` or
 * `source` gets through to the executor.
 */
const notebookInputSchema = z.object({
  operation: z.enum(['read', 'update_cell', 'append_cell']),
  path: z.string().min(1).describe('The .ipynb file, relative to the workspace root.'),
  cellIndex: z
    .number()
    .optional()
    .describe('For update_cell: the cell, counted from 0. For read: only this cell, with its pictures.'),
  cellType: z.enum(['code', 'markdown']).optional().describe('The kind of the updated or appended cell.'),
  source: z.string().optional().describe('The whole new text of the cell.'),
})

type NotebookInput = z.output<typeof notebookInputSchema>
export type NotebookExecutor = (input: NotebookInput, cwd: string, context: AgentToolContext) => Promise<unknown>

export const declareWorkspaceNotebook: DeclareTool = (cwd) => ({
  owner: 'application',
  // A function of the input, because one tool does both: `read` yields `['read']`, while
  // `append_cell` yields `['read', 'write']`. `targets` asks the same question, so effects and
  // file access agree.
  effects: (input) => (isReading(input) ? ['read'] : ['read', 'write']),
  targets: (input) => findFileTargets(input, isReading(input) ? 'read' : 'write', cwd),
})

function isReading(input: unknown): boolean {
  // The input is still unknown at this point, so its shape is checked first. Whatever is not
  // plainly a read, malformed input included, counts as writing, and a new operation would do so
  // too until it is named here.
  return isRecord(input) && input.operation === 'read'
}

export function createWorkspaceNotebookTool(
  execute: NotebookExecutor,
  { cwd = process.cwd(), fileReadTimeoutMs = 10_000 }: ToolConfiguration = {},
): AgentTool {
  return createTool({
    name: 'workspace_notebook',
    description:
      'Read or structurally edit a Jupyter .ipynb notebook. Update only one cell at a time; preserve notebook metadata and cell outputs unless the host explicitly changes them.',
    inputSchema: notebookInputSchema,
    declaration: declareWorkspaceNotebook(cwd),
    timeoutMs: fileReadTimeoutMs,
    // The file reading limit, ten seconds by default, bounds edits as well as reads.
    execute: (input, context) =>
      runWithin('Notebook operation', fileReadTimeoutMs, context, (bounded) => execute(input, cwd, bounded)),
  })
}
