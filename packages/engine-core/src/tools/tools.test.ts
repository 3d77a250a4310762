/*
 * Runs the tools against small or mocked executors and checks what reaches the executor, what
 * comes back and which input is turned away. Most cases go through call, which supplies one shared
 * context, while those that need metadata or an empty session id pass a changed copy. Two kinds of
 * failure are kept apart: input of the wrong shape rejects the call, but an executor that fails
 * gives a result whose success is false.
 */
import type { AgentTool, AgentToolContext } from '@loomdesk/engine-shared'
import { afterEach, expect, test, vi } from 'vitest'
import type { EditorExecutor, FileReadExecutor } from '../files/index.ts'
import type { ShellExecutor } from '../shell/index.ts'
import { createApplyPatchTool, createEditorTool } from './editingTools.ts'
import { createAskQuestionTool, type AskQuestionExecutor } from './questionTools.ts'
import { createReadFilesTool } from './readFiles.ts'
import { createRunCommandsTool } from './runCommands.ts'
import {
  createSearchHistoryTool,
  createSearchTool,
  HANDOFF_PREVIOUS_SESSIONS_METADATA_KEY,
  type HistoryExecutor,
} from './searchTools.ts'

// Runs even after a failed expectation, so the fake clock of one test cannot leak into the next.
afterEach(() => {
  vi.useRealTimers()
})

/**
 * Carries no signal, so the one that the slow search receives cannot come from here.
 */
const context: AgentToolContext = { sessionId: 's1', agentId: 'a1', iteration: 1 }
const config = { cwd: '/w' }

/**
 * The input is unknown so that the cases may pass shapes that the tool has to reject.
 */
const call = (tool: AgentTool, input: unknown) => tool.execute(input, context)

test('a search that takes too long is stopped, and the others keep their results', async () => {
  vi.useFakeTimers()
  let stopped: AbortSignal | undefined
  const tool = createSearchTool(
    async (query, _, { signal }) => {
      if (query === 'quick') return 'a.ts:1'
      stopped = signal
      // Never settles and ignores the signal, so nothing but the time limit can end this search.
      return new Promise(() => {})
    },
    { searchTimeoutMs: 50 },
  )
  // Not awaited yet: the clock is fake, so the slow search would hang until the next line moves it
  // on.
  const results = call(tool, { queries: ['quick', 'slow'] })
  // The async variant also lets pending promises run, which the chain behind the timeout needs.
  await vi.advanceTimersByTimeAsync(50)
  expect(await results).toStrictEqual([
    { query: 'quick', result: 'a.ts:1', success: true },
    { query: 'slow', result: '', success: false, error: 'Search failed: Search timed out after 50ms' },
  ])
  // The error above would appear even if the tool merely gave up waiting; this proves that the
  // executor was told to stop.
  expect(stopped?.aborted).toBe(true)
})

test.each(['a+', ['a+'], { queries: 'a+' }])('a search takes %j', async (input) => {
  await expect(
    call(
      createSearchTool(async () => 'found'),
      input,
    ),
  ).resolves.toMatchObject([{ query: 'a+' }])
})

test.each<[string, unknown, unknown]>([
  ['a list of files', { files: [{ path: 'a', start_line: '3', end_line: null }] }, [{ path: 'a', start_line: 3 }]],
  ['plain paths', { paths: ['a', 'b'] }, [{ path: 'a' }, { path: 'b' }]],
  [
    'lines behind their file',
    { files: ['a', { start_line: 1 }, { end_line: 2 }] },
    [{ path: 'a', start_line: 1, end_line: 2 }],
  ],
  [
    'lines of a file behind it',
    [{ path: 'a' }, { start_line: 4, end_line: 5 }],
    [{ path: 'a', start_line: 4, end_line: 5 }],
  ],
])('files are read from %s', async (_, input, requests) => {
  const readFile = vi.fn<FileReadExecutor>(async () => 'text')
  await call(createReadFilesTool(readFile, config), input)
  // Strict equality matters: an end_line that is present but undefined would fail, and so would an
  // extra request.
  expect(readFile.mock.calls.map(([request]) => request)).toStrictEqual(requests)
})

// Whoever approves a call has looked at one of the paths only.
test.each([
  { path: 'a', files: ['b'] },
  { paths: ['a'], files: ['b'] },
  { paths: null, files: ['b'] },
  { files: [{ path: 'a', file_path: 'b' }] },
  { files: [{ path: 'a', start_line: 1 }, { start_line: 5 }] },
  { files: [] },
])('no file is read for %j', async (input) => {
  // A loose start_line of 5 is not merged here, unlike in the table above, because a already
  // starts at 1.
  const readFile = vi.fn<FileReadExecutor>()
  await expect(call(createReadFilesTool(readFile, config), input)).rejects.toThrow('Invalid tool input')
  expect(readFile).not.toHaveBeenCalled()
})

test('a file that cannot be read does not keep the others back', async () => {
  // Only the first call rejects, which is the one for a; the next falls back to the text.
  const readFile = vi.fn<FileReadExecutor>(async () => 'text').mockRejectedValueOnce(new Error('No such file'))
  await expect(call(createReadFilesTool(readFile, config), { paths: ['a', 'b'] })).resolves.toStrictEqual([
    { query: 'a', result: '', success: false, error: 'File read failed: No such file' },
    { query: 'b', result: 'text', success: true },
  ])
})

test.each([true, false])(
  'who reads a notebook as text learns of the tool for it, if it is there: %s',
  async (isThere) => {
    const tool = createReadFilesTool(async () => 'text', config, { hasNotebookTool: isThere })
    // Expected for the notebook alone. When isThere is false, the spread below adds nothing, so
    // neither file may have a hint.
    const hint = expect.stringContaining('workspace_notebook')
    await expect(call(tool, { paths: ['a.ipynb', 'a.py'] })).resolves.toEqual([
      { query: 'a.ipynb', result: 'text', success: true, ...(isThere && { hint }) },
      { query: 'a.py', result: 'text', success: true },
    ])
  },
)

// The deny rules read the commands of a call only in this form.
test.each(['ls', ['ls'], { command: 'ls' }, { commands: 'ls' }, { commands: [{ command: 'ls', args: null }] }])(
  'no command is run for %j',
  async (input) => {
    // A search accepts a bare string or list, but commands do not, however obvious the meaning.
    const run = vi.fn<ShellExecutor>()
    await expect(call(createRunCommandsTool(run, config), input)).rejects.toThrow('Invalid tool input')
    expect(run).not.toHaveBeenCalled()
  },
)

test.each([
  [{ insert_line: 0 }, 'insert:a'],
  [{ insert_line: null, old_text: 'x' }, 'edit:a'],
])('an edit with %j is named %s', async (input, query) => {
  const edit = vi.fn<EditorExecutor>(async () => 'Done.')
  const result = await call(createEditorTool(edit, config), { path: 'a', new_text: 'y', ...input })
  expect(result).toStrictEqual({ query, result: 'Done.', success: true })
})

test('an edit that is too large is refused, and a failed one says why', async () => {
  const edit = vi.fn<EditorExecutor>(async () => Promise.reject(new Error('No such folder')))
  const tool = createEditorTool(edit, config)
  const tooLarge = call(tool, { path: 'a', new_text: 'x'.repeat(100_001) })
  await expect(tooLarge).resolves.toMatchObject({
    success: false,
    error: expect.stringMatching(/^Editor input too large: new_text was 100001 characters/),
  })
  // The size is checked before the executor is asked, so the message cannot stem from its
  // rejection.
  expect(edit).not.toHaveBeenCalled()
  // Empty new_text is valid input and does reach the executor.
  await expect(call(tool, { path: 'a', new_text: '' })).resolves.toMatchObject({
    success: false,
    error: 'Editor operation failed: No such folder',
  })
})

test.each(['*** Begin Patch', { input: '*** Begin Patch' }])('a patch may come as %j', async (input) => {
  // Echoes the patch it was given, so the result shows that bare text and an object arrive alike.
  const tool = createApplyPatchTool(async (patch) => patch.input, config)
  await expect(call(tool, input)).resolves.toStrictEqual({
    query: 'apply_patch',
    result: '*** Begin Patch',
    success: true,
  })
})

test('the history of a conversation reaches back to the sessions it came from', async () => {
  const search = vi.fn<HistoryExecutor>(async () => 'found')
  const tool = createSearchHistoryTool(search)
  const key = HANDOFF_PREVIOUS_SESSIONS_METADATA_KEY
  // Without metadata the executor gets an empty list of earlier sessions, not undefined.
  await call(tool, { query: 'why' })
  await tool.execute({ query: 'why', maxResults: 3 }, { ...context, metadata: { [key]: ['s0'] } })
  expect(search.mock.calls).toStrictEqual([
    ['why', 's1', undefined, []],
    ['why', 's1', 3, ['s0']],
  ])
  // A single id is refused instead of being taken for a list of one.
  await expect(tool.execute({ query: 'why' }, { ...context, metadata: { [key]: 's0' } })).rejects.toThrow(
    `search_history: tool metadata "${key}" must be a list of session ids`,
  )
  await expect(tool.execute({ query: 'why' }, { ...context, sessionId: '' })).rejects.toThrow(
    'search_history requires a session context',
  )
})

test('a question waits for its answer as long as it takes', async () => {
  const ask = vi.fn<AskQuestionExecutor>(async () => 'Tabs')
  const tool = createAskQuestionTool(ask)
  // The tool sets no limit of its own, since a person may take any time to answer.
  expect(tool.timeoutMs).toBeUndefined()
  await expect(call(tool, { question: 'Indent?', options: ['Tabs', 'Blanks'], notes: null })).resolves.toBe('Tabs')
  // The null notes are dropped, which leaves the last argument empty.
  expect(ask).toHaveBeenCalledWith('Indent?', ['Tabs', 'Blanks'], context, {})
  await expect(call(tool, { question: 'Indent?', options: ['Tabs'] })).rejects.toThrow('options')
})
