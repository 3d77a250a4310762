/*
 * Checks the steps of compaction that need no model: folding old tool results, writing a message
 * out as text, gathering touched files, judging a summary and dividing a conversation. The tests
 * call these functions directly, with input built in place. The last one feeds the outcome of one
 * division into the next, so its calls depend on their order.
 */
import type { ProviderMessage, ToolResultBlock } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { divideConversation } from './divideConversation.ts'
import { extractFileOps } from './fileOperations.ts'
import { extractKeepOpenFiles } from './fileReinjection.ts'
import { microcompactText } from './microcompaction.ts'
import { assessSummaryQuality } from './summaryQuality.ts'
import { buildSummaryMessage } from './summaryMessage.ts'
import { serializeMessage } from './transcriptText.ts'

// Folding starts at three identical lines. The last text is a single line of 1,400 characters,
// over the limit of 1,200, so it loses its middle instead.
test.each([
  ['two lines stay', 'a\na\nb', /^a\na\nb$/],
  ['three are told once', 'a\na\na\nb', /^a\n\[microcompact: omitted 2 repeated lines\]\nb$/],
  [
    'a long text keeps both ends',
    `${'x'.repeat(700)}${'y'.repeat(700)}`,
    /^x+\n\[... \d+ characters left out ...\]\ny+$/,
  ],
])('in old results, %s', (_, text, expected) => {
  expect(microcompactText(text)).toMatch(expected)
})

test('whoever sums up reads what tools have answered, without the data of pictures', () => {
  const image = { type: 'image', data: 'QUJD'.repeat(1_000), mediaType: 'image/png' }
  // The picture stands once inside a tool's own record and once beside it, as its data must be
  // left out at both depths.
  const content = [{ query: 'a.png', result: [{ type: 'text', text: 'A picture' }, image], success: true }, image]
  const text = serializeMessage({ role: 'user', content: [{ type: 'tool_result', tool_use_id: '1', content }] })
  expect(text).toContain('A picture')
  expect(text).toContain('[image:image/png]')
  expect(text).not.toContain('QUJD')
})

test('only files that a call has really touched count, each under one name, and those of an earlier summary', () => {
  const patch = '*** Begin Patch\n*** Update File: c.ts\n*** End Patch'
  // The index of a call serves as its id and links it to its result, so both lists must keep the
  // same order.
  const calls = [
    { name: 'read_files', input: { files: [{ path: 'a.ts' }, { path: 'gone.ts' }] } },
    { name: 'editor', input: { path: '/work/b.ts', new_text: '' } },
    { name: 'apply_patch', input: { input: patch } },
    { name: 'read_files', input: { files: [{ path: 'secret.ts' }] } },
    { name: 'editor', input: { path: 'failed.ts', new_text: '' } },
    { name: 'read_files', input: { files: [{ path: './b.ts' }, { path: '/work/../etc/hosts' }] } },
  ]
  // An array has an entry for each file, so gone.ts drops out while a.ts counts. A string answers
  // for the whole call, and failed.ts has no success there. The refused call is left out by
  // is_error.
  const results: Partial<ToolResultBlock>[] = [
    {
      content: [
        { query: 'a.ts', success: true },
        { query: 'gone.ts', success: false },
      ],
    },
    { content: '{"query":"edit:/work/b.ts","success":true}' },
    { content: '{"query":"apply_patch","success":true}' },
    { content: 'denied by user', is_error: true },
    { content: '{"query":"edit:failed.ts","success":false}' },
    {
      content: [
        { query: './b.ts', success: true },
        { query: '/work/../etc/hosts', success: true },
      ],
    },
  ]
  const fileOps = { readFiles: ['/work/old.ts'], modifiedFiles: [] }
  const messages: ProviderMessage[] = [
    buildSummaryMessage({ summary: 'Earlier.', fileOps, tokensBefore: 1 }),
    { role: 'assistant', content: calls.map((call, index) => ({ type: 'tool_use', id: `${index}`, ...call })) },
    {
      role: 'user',
      content: results.map((result, index) => ({
        type: 'tool_result',
        tool_use_id: `${index}`,
        content: '',
        ...result,
      })),
    },
  ]
  // b.ts is in both lists, as reads and writes are gathered apart. /work/../etc/hosts resolves to
  // a place outside of /work and so stays absolute.
  expect(extractFileOps(messages, '/work')).toEqual({
    readFiles: ['old.ts', 'a.ts', 'b.ts', '/etc/hosts'],
    modifiedFiles: ['b.ts', 'c.ts'],
  })
})

test('the files that a summary names are found however it writes them', () => {
  // src/d.ts stands before the section and src/c.ts after it, so neither may be found.
  const summary =
    '## 8. Current Work\nsrc/d.ts\n## Keep Open\n- 1) ./src/b.ts\n* `a.ts`\n- None of the others\n## Files\nsrc/c.ts'
  expect(extractKeepOpenFiles(summary, ['src/a.ts', 'src/b.ts', 'src/c.ts', 'src/d.ts'])).toEqual([
    'src/b.ts',
    'src/a.ts',
  ])
  expect(extractKeepOpenFiles('## Files\nsrc/c.ts', ['src/c.ts'])).toEqual([])
})

test.each([
  ['Done.', 'too-short'],
  ['The same words again. '.repeat(100), 'degenerate'],
  [
    'A summary in whole sentences that tells what was done, why, and which step comes next in this work.',
    'no-sections',
  ],
  [
    '## 1. Intent\nMend the login.\n## 7. Pending\nThe tests of the login page.\n## 8. Now\nReading login.ts and its test.',
    undefined,
  ],
])('the summary "%.30s" is judged: %s', (summary, reason) => {
  const quality = assessSummaryQuality(summary)
  expect(quality.reason).toBe(reason)
  // Missing sections are reported but leave a summary usable, so they cause no second request.
  expect(quality.usable).toBe(reason !== 'too-short' && reason !== 'degenerate')
})

test('a conversation that an overlong message has filled gets room again, though there is nothing new to sum up', () => {
  const summary = buildSummaryMessage({
    summary: 'Earlier.',
    fileOps: { readFiles: [], modifiedFiles: [] },
    tokensBefore: 1,
  })
  const copy: ProviderMessage = {
    id: 'copy',
    role: 'user',
    content: `Sum this up: ${'a line '.repeat(40_000)}`,
    metadata: { kind: 'compaction_prompt', copyOf: 'paste' },
  }
  const call: ProviderMessage = { role: 'assistant', content: [{ type: 'tool_use', id: '1', name: 'look', input: {} }] }
  const answer: ProviderMessage = { role: 'assistant', content: 'It is a log.' }
  const hello: ProviderMessage = { id: 'hello', role: 'user', content: 'Hello' }
  const room = { requestTokens: 1_000, historyTokens: 4_000, newestTokens: 0 }

  const exchange = [call, answer, hello]
  // Folding the old summary alone would be no gain. The division goes ahead because the huge copy
  // belongs to an earlier turn, which ended with the answer before hello, and is dropped.
  expect(divideConversation([summary, copy, ...exchange], { openingMessageId: 'hello', ...room })).toEqual({
    folded: [summary],
    kept: exchange,
  })
  // Now the copy belongs to the running turn, so it is cut to the room for requests rather than
  // dropped. Its copyOf still names the first message.
  const { kept = [] } = divideConversation([summary, copy], { openingMessageId: 'copy', ...room }) ?? {}
  expect(kept).toMatchObject([{ content: expect.stringMatching(/^Sum this up/), metadata: { copyOf: 'paste' } }])
  expect(JSON.stringify(kept).length).toBeLessThan(4_500)
  // The opening message is found through copyOf. Another copy would be no smaller than this one,
  // so undefined keeps compaction from repeating itself.
  expect(divideConversation([summary, ...kept], { openingMessageId: 'paste', ...room })).toBeUndefined()
})
