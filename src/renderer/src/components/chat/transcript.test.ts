/*
 * Pins down how stored messages become the rows of a conversation, and how one tool call gets its
 * state, label and category. Small builders make the messages, which go through
 * projectMessagesIndexed or normalizeTranscript, while the cases for tools call the describing
 * functions directly. The import without names matters only for what loading it does. Where
 * toEqual is used a new field on a row breaks the test, whereas toMatchObject looks only at the
 * fields it is given.
 */
import { type ContentBlock, formatAttachmentContext, type ProviderMessage } from '@loomdesk/engine-shared/browser'
import { describe, expect, test } from 'vitest'
import './chat.contribution.ts'
import { i18n } from '../../i18n/index.ts'
import { describeCall, describeToolCall, nameCall } from './toolCalls.ts'
import { describeProviderTool, getToolPresenter, normalizeToolStatus } from '../../contributions/toolPresenter.ts'
import { normalizeTranscript, projectMessagesIndexed } from './transcript.ts'

const user = (content: ProviderMessage['content']): ProviderMessage => ({ role: 'user', content })
const assistant = (...content: ContentBlock[]): ProviderMessage => ({ role: 'assistant', content })
const text = (value: string): ContentBlock => ({ type: 'text', text: value })
const call = (id: string, name: string, input: unknown): ContentBlock => ({ type: 'tool_use', id, name, input })
/**
 * The id must be that of the call, as nothing else ties the two together. A result counts as a
 * success unless the test says otherwise.
 */
const result = (id: string, content: string | unknown[], isError = false): ContentBlock => ({
  type: 'tool_result',
  tool_use_id: id,
  content,
  is_error: isError,
})

test('a turn reads as prompt, thoughts, work and answer', () => {
  // Message 2 only carries the result of t1, and message 3 has a role that is neither user nor
  // assistant, cast to satisfy the type. Neither may give a row.
  const { rows, sourceIndex } = projectMessagesIndexed([
    user('hello'),
    {
      ...assistant(
        { type: 'thinking', thinking: 'I should list files\nthen decide' },
        { type: 'thinking', thinking: 'Yes.' },
        text('Listing now.'),
        call('t1', 'bash', { command: 'ls -la' }),
      ),
      metadata: { thoughtMs: 3000 },
    },
    user([result('t1', 'file.txt')]),
    { id: 'system', role: 'system' as 'user', content: 'kept from people' },
    assistant(text('hi there')),
  ])
  // Ids count the rows of a message, not its blocks: the two thoughts join into m1-0, so the text
  // is m1-1 and the call m1-2. The output of message 2 stands in the row of its call.
  expect(rows).toEqual([
    { kind: 'user', id: 'm0', text: 'hello' },
    {
      kind: 'reasoning',
      id: 'm1-0',
      summary: 'I should list files',
      text: 'I should list files\nthen decide\n\nYes.',
      duration: '3s',
    },
    { kind: 'assistant', id: 'm1-1', markdown: 'Listing now.' },
    {
      kind: 'tool-bash',
      id: 'm1-2',
      toolCallId: 't1',
      command: 'ls -la',
      output: 'file.txt',
      state: 'ok',
      category: 'command',
    },
    { kind: 'assistant', id: 'm4-0', markdown: 'hi there' },
  ])
  // One entry for each row: message 1 gave three, and the jump from 1 to 4 shows the two messages
  // without rows.
  expect(sourceIndex).toEqual([0, 1, 1, 1, 4])
})

test('a turn that the application has begun is shown as what it is', () => {
  const opening = { ...user('Current plan: …'), metadata: { kind: 'application', label: 'plan.goesOn' } }
  // The message's own text appears nowhere in the row, because without labelValues no prompt is
  // kept either.
  expect(projectMessagesIndexed([opening]).rows).toEqual([{ kind: 'user', id: 'm0', text: '', label: 'plan.goesOn' }])
})

test('an answer that reached its output limit says so behind its last text', () => {
  const cut = { ...assistant(text('One'), text('and tw')), metadata: { cutOff: true } }
  // The mark goes to the last row of the cut message alone: neither 'One' before it nor the next
  // message, which continues the word, carries it.
  expect(projectMessagesIndexed([user('Count'), cut, assistant(text('o'))]).rows).toEqual([
    expect.anything(),
    { kind: 'assistant', id: 'm1-0', markdown: 'One' },
    { kind: 'assistant', id: 'm1-1', markdown: 'and tw', cutOff: true },
    { kind: 'assistant', id: 'm2-0', markdown: 'o' },
  ])
})

test('messages that the application wrote for the agent are hidden, and only those', () => {
  // These carry no metadata, so their wording alone must give them away. The agent's name in the
  // second has quotes inside its quotes, which a pattern that stops at the next quote would miss.
  const internal = [
    '--- Background results ---\nx\n--- End background results ---\n\nA background job has completed (event background-job:7). Review this result:\nok',
    '[Background agent "Fix "it"" (taskId: t1) has completed. You may inspect its output with agent_output or continue.]',
    'Ultradesk report on the plan: all tasks are done.\n- [done] a: Test',
    'Current plan (revision 2, 3 item(s), 1 revision(s)):\n…\nNever bypass permissions, a user pause, or unmet dependencies.',
    'Current plan (revision 2, 3 item(s), 1 revision(s)):\nThe item [a] Test failed with the "fast" agent profile.\nRetry it ONCE using the "strong" one.',
  ]
  // Both share their opening words with the messages above, so a match on the beginning alone
  // would hide what a person has typed.
  const written = ['Current plan (revision 2): what is that?', 'A background job has completed. Why?']
  const messages = [...internal, ...written].map((prompt) => user(prompt))
  // Hidden by its metadata, since its text resembles none of the internal messages.
  const reminder: ProviderMessage = { ...user('Remember the plan.'), metadata: { internal: true } }
  // Arrays must agree in length here too, so one internal message that slips through fails the
  // test.
  expect(projectMessagesIndexed([...messages, reminder]).rows).toMatchObject(
    written.map((prompt) => ({ text: prompt })),
  )
})

/**
 * Uses the shared formatter, so that the text follows the format of the attachment list instead of
 * a copy of it.
 */
const withAttachment = (attachmentId: string) =>
  `Read this${formatAttachmentContext([{ attachmentId, name: 'QA.txt', mimeType: 'text/plain', sizeBytes: 3 }])}`

test('a prompt shows its images and names its attachments, and a list that is not right stays text', () => {
  const image: ContentBlock = { type: 'image', mediaType: 'image/png', data: 'AAAA' }
  // Covers both forms of content: a list of blocks with an image, and a plain string.
  const { rows } = projectMessagesIndexed([
    user([text(withAttachment('att_0123456789')), image]),
    user(withAttachment('../../etc/passwd')),
  ])
  // The id that looks like a path is not accepted, so the second prompt keeps its whole list as
  // text and names no attachment.
  expect(rows).toMatchObject([
    { text: 'Read this\n\n📎 QA.txt', attachments: ['data:image/png;base64,AAAA'] },
    { text: withAttachment('../../etc/passwd') },
  ])
})

test('a call without a result runs only in the message that the live turn writes', () => {
  const older = [assistant(call('a', 'bash', {})), assistant(text('…'))]
  // Message 0 is named as the active one, but message 1 follows it, so its open call counts as
  // left behind.
  expect(normalizeTranscript(older, { activeSourceIndex: 0 }).rows[0]).toMatchObject({ state: 'orphaned' })
  const last = [assistant(call('a', 'bash', {}))]
  // Now index 0 is both the active and the last message, the one combination in which an open call
  // keeps running.
  expect(normalizeTranscript(last, { activeSourceIndex: 0 }).rows[0]).toMatchObject({ state: 'running' })
})

describe('a tool call', () => {
  const image = { type: 'image', mediaType: 'image/png', data: 'BITMAP' }
  const rows: [name: string, input: object, output: unknown, row: object][] = [
    [
      'read_files',
      { files: [{ path: 'a.ts' }, { path: 'b.png' }] },
      [
        { query: 'a.ts', result: '', success: false, error: 'missing' },
        { query: 'b.png', result: [image], success: true },
      ],
      { state: 'error', command: 'a.ts, b.png' },
    ],
    [
      'editor',
      { path: 'a.ts', old_text: 'const a = 1', new_text: 'const a = 2\nconst b = 3\n' },
      { query: 'edit:a.ts', result: '', success: false, error: 'not found' },
      { kind: 'tool-edit', state: 'error', error: 'not found', additions: 2, deletions: 1 },
    ],
    [
      'editor',
      { path: 'a.ts', old_text: 'a\nb\nc', new_text: 'a\nx\ny\nc' },
      'done',
      { additions: 2, deletions: 1, diff: [{ type: 'context' }, { type: 'del' }, {}, { text: 'y' }, { text: 'c' }] },
    ],
    [
      'editor',
      { path: 'a.ts', insert_line: 10, new_text: 'x\ny' },
      'done',
      { state: 'ok', deletions: 0, diff: [{ newLine: 10 }, { newLine: 11 }] },
    ],
    [
      'tool_search',
      { load: true, name: 'monitor_start', query: 'other' },
      '{"error":"no such tool"}',
      { kind: 'tool-catalog', operation: 'load', query: 'monitor_start', results: [] },
    ],
    [
      'tool_search',
      { query: 'github' },
      '{"tools":[{"name":"gh","description":"","source":"mcp","loaded":false},{"name":"half"}]}',
      { operation: 'search', results: [{ name: 'gh', loaded: false }] },
    ],
    [
      'web_search',
      { query: 'x' },
      '{"result":[{"title":"a","url":"https://a"},{"title":"b","url":"javascript:alert(1)"}]}',
      { kind: 'tool-search', results: [{ title: 'a', url: 'https://a' }] },
    ],
    [
      'spawn_agent',
      { description: 'Ship it\nsoon' },
      '{"finishReason":"aborted"}',
      { kind: 'subagent', title: 'Ship it', state: 'cancelled', input: '{\n  "description": "Ship it\\nsoon"\n}' },
    ],
    ['team_run_task', { task: 'ship it' }, 'done', { kind: 'subagent', title: 'ship it', state: 'ok' }],
  ]
  test.each(rows)('%s %j', (name, input, content, expected) => {
    // The flag is false in all cases, so a state of error or cancelled can come only from the
    // content.
    const row = describeToolCall({ id: 'r', toolCallId: 't', name, input, result: { content, isError: false } })
    expect(row).toMatchObject(expected)
    // Searches the whole row as text, so image data would be found at any depth. Only the
    // read_files case puts some in.
    expect(JSON.stringify(row)).not.toContain(image.data)
  })

  // Each of these results is flagged as an error, so the wording alone separates a refusal, a stop
  // and a real failure.
  test.each([
    ['denied by user', 'rejected'],
    ['Tool "bash" was stopped before it finished. What it did until then is not undone.', 'cancelled'],
    ['Tool "bash" was not run, because the run ended before.', 'cancelled'],
    ['{"error":"Cut.","code":"tool_result_missing","executionOutcome":"unknown"}', 'cancelled'],
    ['No such command', 'error'],
  ])('that ends with %j is shown as %s', (content, state) => {
    // Hides the builder of the same name: this is the argument of describeToolCall, not a content
    // block.
    const call = { id: 'r', toolCallId: 't', name: 'bash', input: {}, result: { content, isError: true } }
    expect(describeToolCall(call)).toMatchObject({ state })
  })

  // Arguments with a space and empty ones are quoted, and commands are joined by a semicolon. Two
  // addresses on one host name it once. An id says nothing to a reader, so the label of wait is
  // its bare name, and recall shows its topic, not its limit.
  test.each([
    [
      'run_commands',
      { commands: ['ls -la docs', { command: 'git', args: ['commit', '-m', 'a b', ''] }] },
      'ls -la docs ; git commit -m "a b" ""',
    ],
    ['write', { path: 'a.md', text: 'x' }, 'write: a.md'],
    ['files__read_text_file', { path: '/a.txt' }, 'files · read text file: /a.txt'],
    ['recall', { limit: 3, topic: 'tests' }, 'recall: tests'],
    ['search_codebase', { queries: ['discount', 'total'] }, 'Searching files: discount'],
    ['read_files', { files: [{ path: 'a.txt' }, { path: 'b.txt' }] }, 'Reading files: a.txt, b.txt'],
    ['browser_type', { ref: 'ref_20', text: 'Anna' }, 'Browsing: Anna'],
    ['wait', { ms: 3, id: '035010b8-ebd8-4969-903d-4a330e419613' }, 'wait'],
    [
      'fetch_web_content',
      { requests: ['https://nodejs.org/api/fs.html', 'https://nodejs.org/'].map((url) => ({ url, prompt: 'How?' })) },
      'nodejs.org',
    ],
  ])('%s is called by what it does', (name, input, label) => {
    expect(nameCall(i18n.t, describeCall(name, input))).toBe(label)
  })

  // The mcp prefix outweighs the word browser in the rest of the name, and browser in the middle
  // of a name does not make a browser tool.
  test.each([
    ['Read', 'read'],
    ['Bash', 'command'],
    ['mcp__loomdesk__browser_tabs', 'mcp'],
    ['browser_navigate', 'browser'],
    ['my_browser_tool', 'generic'],
    ['subagent_review', 'subagent'],
  ])('%s is of the kind "%s"', (name, category) => {
    expect(getToolPresenter(name).category).toBe(category)
  })

  test('names what runs now, whatever it is', () => {
    expect(describeProviderTool('browser_navigate', 'https://example.org/a?b')).toEqual({
      key: 'chat.actionOpening',
      values: { target: 'example.org' },
    })
    // What cannot be read as an address is shown whole, and without a target another key is used
    // that needs none.
    expect(describeProviderTool('browser_navigate', 'the docs').values).toEqual({ target: 'the docs' })
    expect(describeProviderTool('browser_navigate').key).toBe('chat.actionOpenPage')
    // The server's name is left out and the underscores become spaces.
    expect(describeProviderTool('mcp__github__create_issue')).toEqual({
      key: 'chat.actionUnknownTool',
      values: { tool: 'create issue' },
    })
    // The word 'done' does not count as finished here, and the second argument turns even 'ok'
    // into 'orphaned'.
    expect([normalizeToolStatus('done'), normalizeToolStatus('ok'), normalizeToolStatus('ok', true)]).toEqual([
      'running',
      'ok',
      'orphaned',
    ])
  })
})
