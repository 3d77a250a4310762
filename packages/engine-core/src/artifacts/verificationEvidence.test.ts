import { expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import {
  createEvidenceRecorder,
  sanitizeVerificationText,
  sanitizeVerificationUrl,
  SessionFiles,
  ToolArtifactStore,
  writeVerificationArtifact,
} from './index.ts'

const run = '0B5F8A0E-3c1d-4e2f-9a6b-7c8d9e0f1a2b'

test('evidence belongs to a verification run, and its loss fails no tool call', async () => {
  const store = new ToolArtifactStore({ files: new SessionFiles(useFolder()), listSecrets: () => [], now: Date.now })
  const call = { sessionId: 's', toolCallId: 'call', metadata: { verificationRunId: run } }
  const write = (context: object, fileName = 'steps.json') =>
    writeVerificationArtifact(store, context, fileName as 'steps.json', { action: 'click' })

  await expect(write({}, 'other.log')).rejects.toThrow('unsupported_verification_artifact:other.log')
  await expect(write({ ...call, toolCallId: undefined })).rejects.toThrow('artifact_store_unavailable')
  for (const metadata of [undefined, {}, { verificationRunId: 'verify:fake' }]) {
    expect(await write({ ...call, metadata })).toBeUndefined()
  }
  expect(await store.list('s')).toEqual([])
  const artifactId = await write(call)
  expect(await store.list('s')).toMatchObject([{ artifactId, caption: `verify/${run}/steps.json` }])

  const warnings: unknown[] = []
  const record = createEvidenceRecorder(undefined, { log: (message) => warnings.push(message) })
  expect(await record('browser_click', call, 'steps.json', {})).toBeUndefined()
  expect(warnings).toEqual(['browser_click: no se pudo guardar el registro de pasos'])
})

test.each([
  ['Authorization: Basic YW5hOjE= next', 'Authorization=[REDACTED] next'],
  ['authorization=Bearer eyJ0, next', 'authorization=[REDACTED] next'],
  ['API key : 12345; TOKEN=abc', 'API key=[REDACTED]; TOKEN=[REDACTED]'],
  ['{"password": "hunter2"}', '{"password": "[REDACTED]"}'],
  ['x'.repeat(50_001), 'x'.repeat(50_000)],
])('%.40j is kept as %.40j', (text, kept) => {
  expect(sanitizeVerificationText(text)).toBe(kept)
})

test('of an address, evidence names the page alone', () => {
  expect(sanitizeVerificationUrl('https://ana:1234@shop.example/cart?token=abc#top')).toBe('https://shop.example/cart')
  expect(sanitizeVerificationUrl('the cart')).toBe('[invalid-url]')
})
