/*
 * Runs a conversation against a local model server with capturing switched on through the
 * environment, then reads the files it left. One test checks that the full mode records the shape
 * of a request without its words or keys. The other compares how many files the remaining modes
 * leave, and that none holds a payload.
 */
import { readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { startModelServer } from '../../../../test/support/modelServer/index.ts'
import { pngPicture } from '../../../../test/support/picture.ts'
import { createHandlerAsync } from './apiHandler.ts'

/**
 * Travels both as the API key and inside the address, so a leak by either way would show in the
 * files.
 */
const KEY = 'sk-pretend-0123456789'
const PICTURE = pngPicture()

/** The pretend server knows no keys in addresses. */
const send = (address: string, init?: RequestInit) => fetch(address.replace(/\?.*/, ''), init)

async function capture(mode: string) {
  const directory = useFolder()
  const old = join(directory, 'old.ai_sdk_prompt.1.capture.json')
  writeFileSync(old, '{}')
  // Dates the file to 1970. The tests can then see whether old captures are cleared away, because
  // a file left behind changes the list and the count.
  utimesSync(old, 0, 0)
  const settings = { LOOMDESK_CAPTURE_DIR: directory, LOOMDESK_CAPTURE_MODE: mode, LOOMDESK_CAPTURE_WIRE: '1' }
  for (const [name, value] of Object.entries(settings)) vi.stubEnv(name, value)
  onTestFinished(() => void vi.unstubAllEnvs())

  await using server = await startModelServer()
  server.play(['I look.', 'Done.'])
  // The address ends in an open query value, so a path that is appended to it lands behind the
  // question mark. The send function cuts all of that off, and the server sees the plain path.
  const baseUrl = `${server.url}/chat/completions?key=${KEY}&x=`
  const config = {
    providerId: 'openai-compatible',
    modelId: 'deepseek-m',
    baseUrl,
    apiKey: KEY,
    cacheScopeId: 's1',
    fetch: send as typeof fetch,
  }
  const handler = await createHandlerAsync(config)
  const call = { id: 'c', type: 'tool_use', name: 'run', input: { command: 'cat diary.txt' } } as const
  const picture = { type: 'image', data: PICTURE, mediaType: 'image/png' } as const
  // Words are put into a text, a thought, a tool call and a tool result, next to a picture, so
  // that each kind of content is tried.
  const messages = [
    { role: 'user', content: [{ type: 'text', text: 'My secret plan' }, picture] },
    { role: 'assistant', content: [{ type: 'thinking', thinking: 'A diary?' }, call] },
    { role: 'user', content: [{ type: 'tool_result', tool_use_id: 'c', content: 'Dear diary' }] },
  ] as const
  const chunks: object[] = []
  for await (const chunk of handler.createMessage('Be brief.', messages as never)) chunks.push(chunk)
  // Shows that the request really went through, since looking for leaks after a failed one would
  // prove little.
  expect(chunks.at(-1)).toMatchObject({ success: true })
  // Sorted because the tests take the files by position, with the prompt before the wire request.
  const files = readdirSync(directory).toSorted()
  return { files, texts: files.map((file) => readFileSync(join(directory, file), 'utf8')), directory }
}

test('a captured request tells its shape, and neither a key nor a word that was said', async () => {
  const { files, texts, directory } = await capture('full')
  expect(files).toEqual([
    expect.stringMatching(/^cap_[\da-f]{16}\.ai_sdk_prompt\.1\.capture\.json$/),
    expect.stringMatching(/\.wire_request\.1\.capture\.json$/),
  ])
  for (const said of [KEY, 'plan', 'diary', 'Be brief', PICTURE]) expect(texts.join()).not.toContain(said)
  const [prompt, wire] = texts.map((text) => JSON.parse(text) as Record<string, unknown>)
  // The count of 4 is the system prompt and the three messages. The tool result was given as a
  // user message but is counted under the role "tool".
  expect(prompt).toMatchObject({
    captureStage: 'ai_sdk_prompt',
    correlation: { providerId: 'openai-compatible', modelId: 'deepseek-m', sessionId: 's1' },
    summary: { messages: { messageCount: 4, roleCounts: { system: 1, user: 1, assistant: 1, tool: 1 } } },
    promptCache: { classification: 'baseline' },
  })
  expect(wire).toMatchObject({ payload: { method: 'POST', body: { model: 'deepseek-m', stream: true } } })
  // The mask removes the bits for the file type. What remains lets the owner alone read and write.
  expect(statSync(join(directory, files[0]!)).mode & 0o777).toBe(0o600)
})

// In "summary" the two new captures remain and the old file is gone. In "off" nothing is captured,
// and the one file is the old one.
test.each([['summary', 2] as const, ['off', 1] as const])('the mode "%s" keeps %i files', async (mode, count) => {
  const { texts } = await capture(mode)
  expect(texts).toHaveLength(count)
  expect(texts.every((text) => !('payload' in (JSON.parse(text) as object)))).toBe(true)
})
