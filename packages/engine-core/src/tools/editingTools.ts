/*
 * Builds the two tools that change text files: `editor`, for one replacement, insertion or new
 * file, and `apply_patch`, for a patch over several files. Both take the real work as an executor,
 * run it through `runWithin` under a time limit, and leave it to `reportOperation` to turn the
 * outcome into a report. Their declarations name the files that a given input would touch, and the
 * patch declaration is the editor's with another way of finding them. The editor also turns away
 * overlong arguments before its executor is called.
 */
import { createTool, isRecord, type AgentTool } from '@loomdesk/engine-shared'
import { z } from 'zod'
import { findFileTargets, findPatchTargets } from '../access/index.ts'
import type { ApplyPatchExecutor, EditorExecutor, EditorInput } from '../files/index.ts'
import type { DeclareTool, ToolConfiguration } from './toolConfiguration.ts'
import { reportOperation, runWithin } from './toolOperation.ts'

/** Models lose their way in longer arguments, or are cut off in the middle of them. */
const MAX_ARGUMENT_CHARS = 100_000

/**
 * The schema cannot tell whether the file exists, so it leaves `old_text` and `insert_line`
 * optional and accepts an input with neither. Which combination fits the file is for the executor
 * to settle.
 */
const editorInputSchema = z.object({
  path: z.string().min(1).describe('The file, absolute or relative to the workspace root.'),
  new_text: z.string().describe('The text to write.'),
  old_text: z
    .string()
    .optional()
    .describe(
      'The exact text to replace, white space included. It must stand in the file exactly once. Required to edit an existing file without `insert_line`.',
    ),
  insert_line: z
    .number()
    .optional()
    .describe(
      'The one-based line before which `new_text` is inserted as lines of its own. The number of lines plus one appends.',
    ),
})

export const declareEditor: DeclareTool = (cwd) => ({
  owner: 'application',
  effects: ['read', 'write'],
  // The targets are worked out from the input of the call, with relative paths taken from the same
  // `cwd` that the executor gets. If the two differed, the declared file would not be the edited
  // one.
  targets: (input) => findFileTargets(input, 'write', cwd),
})

export function createEditorTool(
  edit: EditorExecutor,
  { cwd = process.cwd(), editorTimeoutMs = 30_000 }: ToolConfiguration = {},
): AgentTool {
  return createTool({
    name: 'editor',
    description:
      'An editor for controlled filesystem edits on the text file at the provided path. Provide `insert_line` to insert `new_text` at a specific line number. Otherwise, the tool replaces `old_text` with `new_text`, or creates the file with `new_text` if file does not exist. Use this tool for making small, precise edits to existing files or creating new files over shell commands. If several edits to different files or non-overlapping regions are already known, emit multiple editor tool calls in the same response instead of serializing them across turns.',
    inputSchema: editorInputSchema,
    declaration: declareEditor(cwd),
    timeoutMs: editorTimeoutMs,
    execute(input, context) {
      const query = `${input.insert_line === undefined ? 'edit' : 'insert'}:${input.path}`
      const error = getEditorSizeError(input)
      // A refusal is returned as a failed result instead of thrown, so the model can read the
      // reason and split the edit. The executor has not run by then, and the file is untouched.
      if (error !== undefined) return { query, result: '', success: false, error }
      const work = runWithin('Editor operation', editorTimeoutMs, context, (bounded) => edit(input, cwd, bounded))
      return reportOperation(query, 'Editor operation failed', work)
    },
  })
}

/** Why an edit is too large to be made in one call, if it is. */
function getEditorSizeError(input: Pick<EditorInput, 'old_text' | 'new_text'>): string | undefined {
  // A missing `old_text` counts as length 0, and exactly 100,000 characters still pass. The first
  // field over the limit is the one reported: with 100,001 in `old_text` and 150,000 in
  // `new_text`, the message names `old_text` alone.
  const field = (['old_text', 'new_text'] as const).find((name) => (input[name]?.length ?? 0) > MAX_ARGUMENT_CHARS)
  if (!field) return undefined
  return `Editor input too large: ${field} was ${input[field]?.length} characters, exceeding the recommended limit of ${MAX_ARGUMENT_CHARS}. Split the edit into smaller tool calls so later tool calls are less likely to be truncated or time out.`
}

const patchInputSchema = z.object({
  input: z.string().min(1).describe('The whole patch, from "*** Begin Patch" to "*** End Patch".'),
})

/**
 * This is a template literal, so the backticks and the `${` of the sample code are escaped.
 * Without the backslashes the sample would end the string or be evaluated when the module loads.
 */
const APPLY_PATCH_TOOL_DESC = `Change, create, move and delete text files with one patch. Use this tool rather than shell commands to edit files. The patch applies whole or not at all.

*** Begin Patch
*** Update File: src/greeting.ts
@@ export function greet(name: string) {
   const time = new Date()
-  return 'Hi'
+  return \`Hello \${name}\`
 }
*** Add File: docs/greeting.md
+# Greeting
+Every line of a new file begins with "+".
*** Delete File: src/old.ts
*** End Patch

In an updated file, a line that stays begins with a blank, a removed line with "-" and an added line with "+". Copy removed lines and about three lines of context on either side exactly from the file. Where that context stands in the file more than once, put a line "@@ " with the heading of the enclosing class or function before it. To move a file, put "*** Move to: <new path>" right below its "*** Update File:" line. Paths are relative to the workspace root, and each file has one section.`

export const declareApplyPatch: DeclareTool = (cwd) => ({
  ...declareEditor(cwd),
  // Must stand after the spread, since it replaces the editor's `targets`: a patch names its files
  // inside its text, not in a `path` field.
  targets: (input) => findPatchTargets(input, cwd),
})

export function createApplyPatchTool(
  applyPatch: ApplyPatchExecutor,
  { cwd = process.cwd(), applyPatchTimeoutMs = 30_000 }: ToolConfiguration = {},
): AgentTool {
  return createTool({
    name: 'apply_patch',
    description: APPLY_PATCH_TOOL_DESC,
    inputSchema: patchInputSchema,
    mendInput: toPatch,
    declaration: declareApplyPatch(cwd),
    timeoutMs: applyPatchTimeoutMs,
    execute(input, context) {
      // The executor receives the whole input object, not the bare patch text. The label of the
      // report is fixed because one patch may concern several files.
      const work = runWithin('apply_patch', applyPatchTimeoutMs, context, (bounded) => applyPatch(input, cwd, bounded))
      return reportOperation('apply_patch', 'apply_patch failed', work)
    },
  })
}

/** Some models write the patch alone. */
function toPatch(input: unknown): unknown {
  // A bare string `"*** Begin Patch…"` becomes `{ input: "*** Begin Patch…" }`, the shape that the
  // schema asks for. A record passes unchanged, even one without `input`, which the schema then
  // refuses.
  return isRecord(input) ? input : { input }
}
