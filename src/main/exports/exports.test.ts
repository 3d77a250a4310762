import { makeSubSessionId } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { buildExport } from './buildExport.ts'
import { Sanitizer } from './sanitize.ts'

test('a conversation is taken along without keys, places and pictures, and says how many it lacks', async () => {
  const { artifactStore, ask, create, invoke, project, server } = await openAgentWorld()
  const stored = 'my-own-words-as-a-key'
  await invoke('provider:upsert', { type: 'openai-compatible', name: 'Mine', baseUrl: server.url, apiKey: stored })
  const found = `sk-${'aB3d'.repeat(9)}`
  const key = `-----BEGIN RSA PRIVATE KEY-----\nMIIE\nvQIB\n-----END RSA PRIVATE KEY-----`
  const print = `printf '%s\\n' '${stored}' '${found}' '${key}' 'Password: letmein-now' && seq 1 30000 && echo '${found}'`
  server.play({ Print: [{ call: 'run_commands', input: { commands: [print] } }, 'Printed.'], Look: ['Seen.'] })
  const sessionId = await create()
  await ask(sessionId, 'Print')
  const picture =
    'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
  await invoke('session:send', { sessionId, text: 'Look', images: [picture] })
  await expect.poll(async () => (await invoke('session:readTurns', { sessionId })).length).toBe(2)

  await artifactStore.write({
    sessionId: makeSubSessionId(sessionId, 'tester'),
    ownerId: 'tester',
    toolCallId: 'call',
    content: 'Of another agent',
    mimeType: 'text/plain',
  })

  const { contentBase64, ...facts } = await invoke('session:export', { sessionId, format: 'json' })
  expect(facts).toEqual({
    filename: `loomdesk-${sessionId}.json`,
    mimeType: 'application/json',
    artifactCount: 2,
    excludedArtifactCount: 0,
    excludedPictureCount: 1,
  })
  const text = Buffer.from(contentBase64, 'base64').toString()
  for (const secret of [stored, found, 'vQIB', 'letmein', project, 'iVBOR']) expect(text).not.toContain(secret)
  const { kind, manifest, transcript, artifacts } = JSON.parse(text)
  expect(kind).toBe('loomdesk-session-export')
  expect(manifest).toMatchObject({ session_id: sessionId })
  expect(transcript[1].metrics).toMatchObject({ inputTokens: expect.any(Number) })
  const contents = artifacts.map(({ content }: { content: string }) => content).join()
  expect(contents).toContain('29999')
  expect(contents).toContain('Of another agent')
})

test('what the engine notes of a session loses rights, keys and places at any depth', () => {
  const metadata = { permissions: { run: 'always' }, credentials: { user: 'ana' }, totalTokens: 7 }
  const manifest = {
    session_id: 's',
    messages_path: '/home/ana/s.json',
    metadata,
    runs: [{ log_file: '/tmp/a', n: 1 }],
  }
  // As it is written.
  expect(JSON.parse(JSON.stringify(new Sanitizer([]).sanitizeManifest(manifest)))).toEqual({
    session_id: 's',
    metadata: { credentials: '[REDACTED]', totalTokens: 7 },
    runs: [{ n: 1 }],
  })
})

test('instructions that another program has stored among the messages stay behind', async () => {
  const messages = [
    { role: 'system', content: 'You are a clerk.' },
    { role: 'user', content: 'Hello' },
  ]
  const source = { sessionId: 's', exportedAt: '', messages, manifestPath: '/nowhere.json', artifacts: [], secrets: [] }
  const { contentBase64 } = await buildExport(source)
  expect(JSON.parse(Buffer.from(contentBase64, 'base64').toString()).transcript).toEqual([messages[1]])
})
