/*
 * Runs `Transcript` against real files and checks what a reader then finds in them. Each test
 * starts with a new instance, and most call `persist` with successive states of an agent's
 * context, then compare the ids in file order. Whether a message is the same object matters: an
 * unchanged one lets the transcript rewrite just the end of the file, while a copy with the same
 * id stands for changed content. Further instances on the same path play the part of other
 * processes.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { ProviderMessage } from '@loomdesk/engine-shared'
import { beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { readPersistedMessagesFile } from './messagesFile.ts'
import { Transcript } from './transcript.ts'

let folder: string
let path: string
let transcript: Transcript
beforeEach(() => {
  folder = useFolder()
  // The "s1" folder is left to the first write, so a test that places a file by hand beforehand
  // has to make it.
  path = join(folder, 's1', 's1.messages.json')
  transcript = new Transcript('s1', path)
})
function say(id: string, kind?: string): ProviderMessage {
  // The curly quotes take three bytes each in UTF-8, so “a” has 3 characters but 7 bytes. An
  // offset counted in characters would miss its place in the file.
  return { id, role: 'user', content: `“${id}”`, ...(kind && { metadata: { kind } }) }
}

function readIds(): string {
  return readPersistedMessagesFile(path)
    .map(({ id }) => id)
    .join(' ')
}

const [a, b, c, d, e] = ['a', 'b', 'c', 'd', 'e'].map((id) => say(id)) as [
  ProviderMessage,
  ProviderMessage,
  ProviderMessage,
  ProviderMessage,
  ProviderMessage,
]

test('each write leaves one whole file with everything that the agent holds', async () => {
  await transcript.persist([a], 'A long system prompt')
  await transcript.persist([a, b, c], 'Short')
  // The second call does not wait for the first. The transcript's queue still runs them in order,
  // so `e` and the prompt 'Last' win.
  await Promise.all([transcript.persist([a, b, c, d]), transcript.persist([a, b, c, d, e], 'Last')])
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({
    version: 1,
    updated_at: expect.any(String),
    agent: 'lead',
    sessionId: 's1',
    messages: [a, b, c, d, e],
    system_prompt: 'Last',
  })
  // The temporary file of each write must be gone as well.
  expect(readdirSync(dirname(path))).toEqual(['s1.messages.json'])
})

test('what a compaction takes from the agent stays, every message once', async () => {
  const summary = say('summary', 'compaction_summary')
  await transcript.persist([a, b, c])
  // The record before the summary is not stored. Behind `a b`, the old `c` gives way to `summary c
  // d`, so `c` is not doubled.
  await transcript.persist([say('record', 'session_continuity'), summary, c, d])
  expect(readIds()).toBe('a b summary c d')
  await transcript.persist([summary, c, d, e])
  expect(readIds()).toBe('a b summary c d e')
  const second = say('second', 'compaction_summary')
  // The copy of `d` is another object than the one written, so the end of the file cannot simply
  // be exchanged and the messages are merged with those read from the file.
  await transcript.persist([second, { ...d, content: 'Longer than it was' }, e])
  await transcript.persist([second, e])
  expect(readIds()).toBe('a b summary c second e')

  // A process that starts later goes on from the summary with messages that it has read.
  const live = readPersistedMessagesFile(path).slice(-2)
  // A new instance has no memory of a write. It must match the messages by what the file says, as
  // its objects are not the ones written before.
  await new Transcript('s1', path).persist([...live, say('f')])
  expect(readIds()).toBe('a b summary c second e f')
})

test('an answer that grows stands there once, and gives way to the whole one or to none', async () => {
  await transcript.persist([a, b], 'Prompt')
  const half = say('half')
  await transcript.persist([a, b, half], 'Prompt')
  await transcript.persist([a, b, { ...half, content: 'More' }], 'Prompt')
  expect(readPersistedMessagesFile(path)).toEqual([a, b, { ...half, content: 'More' }])
  // The unfinished answer was the last message written, so `c` and `d` take its place.
  await transcript.persist([a, b, c, d])
  expect(readIds()).toBe('a b c d')
  await transcript.persist([a, b, c, d, half])
  // Here the list only gets shorter. No end can be exchanged, and the merge drops the unfinished
  // answer.
  await transcript.persist([a, b, c, d])
  expect(readIds()).toBe('a b c d')
  // Its turn may have ended in a summary.
  await transcript.persist([a, b, c, say('summary', 'compaction_summary')])
  // `d` was last and the summary now stands at its index, yet `d` must stay: a summary does not
  // replace the message before it like a grown answer would.
  expect(readIds()).toBe('a b c d summary')
})

test('a conversation that was set back grows from there, and an agent without messages changes nothing', async () => {
  await transcript.persist([a, b, c])
  await transcript.replace([a])
  // Returns before any write, so the file still holds `a`.
  await transcript.persist([])
  await transcript.persist([a, d])
  expect(readIds()).toBe('a d')
  await transcript.replace([])
  // The first message after an emptied list must be written without a leading comma.
  await transcript.persist([b])
  expect(readIds()).toBe('b')
})

test('what another process has written meanwhile is read again', async () => {
  const summary = say('summary', 'compaction_summary')
  await transcript.persist([a, summary])
  // Changes the file behind the first instance, which notices by its head and size and then
  // merges, keeping `b`.
  await new Transcript('s1', path).replace([a, b, summary])
  await transcript.persist([summary, c])
  expect(readIds()).toBe('a b summary c')
  rmSync(path)
  await transcript.persist([summary, c, d])
  // With the file gone, `a` and `b` cannot be recovered. Only what the agent holds is written.
  expect(readIds()).toBe('summary c d')
})

test('files of other versions are read, or refused and left alone', async () => {
  await transcript.persist([a])
  const legacy = [
    { role: 'assistant', content: 'Hi', providerId: 'acme', modelId: ' m ' },
    { ...b, modelInfo: { id: 'm' } },
  ]
  writeFileSync(path, JSON.stringify(legacy))
  const messages = readPersistedMessagesFile(path)
  // The first message has no id of its own, so two reads must give it the same one, or it could
  // not be recognised later.
  expect(readPersistedMessagesFile(path)).toEqual(messages)
  await transcript.persist([...messages, c])
  const { id } = messages[0]!
  // The model id loses its blanks and joins the provider in `modelInfo`. For `b`, a `modelInfo`
  // without a provider is dropped.
  expect(readPersistedMessagesFile(path)).toEqual([
    { id, role: 'assistant', content: 'Hi', modelInfo: { id: 'm', provider: 'acme' } },
    b,
    c,
  ])

  const later = '{"version":2,"messages":{}}'
  writeFileSync(path, later)
  await expect(transcript.persist([a])).rejects.toThrow('Unsupported session messages version: 2')
  // The refusal comes before anything is written, so the content stays exactly as it was.
  expect(readFileSync(path, 'utf8')).toBe(later)
})

test.each([
  ['a link', { type: 'image_url', image_url: { url: 'data:image/png;base64,AAAA' } }],
  ['a source', { type: 'image', source: 'data:image/png;base64,AAAA' }],
  ['an encoded source', { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'AAAA' } }],
  ['another name for its type', { type: 'image', data: 'AAAA', mimeType: 'image/png' }],
])('a picture that earlier versions have stored as %s is read, in a message and in a result', (_, picture) => {
  const text = { type: 'text', text: 'Look.' }
  const result = { type: 'tool_result', tool_use_id: '1', content: [text, picture] }
  const call = { type: 'tool-call', toolCallId: '2', toolName: 'look', input: { picture } }
  const part = { type: 'tool-result', toolCallId: '2', toolName: 'look', output: { content: [picture] } }
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, JSON.stringify([{ role: 'user', content: [picture, result, call, part] }]))
  const image = { type: 'image', data: 'AAAA', mediaType: 'image/png' }
  // Pictures are brought to one form in messages and in results, but the input of a tool call
  // keeps its picture as given. Hyphenated part types and their field names change to the
  // underscored form.
  expect(readPersistedMessagesFile(path)[0]?.content).toEqual([
    image,
    { ...result, content: [text, image] },
    { type: 'tool_use', id: '2', name: 'look', input: { picture } },
    { type: 'tool_result', tool_use_id: '2', name: 'look', content: [image] },
  ])
})
