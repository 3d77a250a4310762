import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import type { NewFinding } from './findings.ts'
import { SessionFiles, ToolArtifactStore } from './index.ts'

function openStore() {
  const files = new SessionFiles(useFolder())
  const store = new ToolArtifactStore({ files, listSecrets: () => ['sk-secret', 'abc'], now: () => 1 })
  const artifact = {
    sessionId: 's1',
    ownerId: 'prci:a|b/c',
    toolCallId: 'call:1',
    content: 'x',
    mimeType: 'text/plain',
  }
  return { store, artifact, folder: files.toolArtifactsDir('s1') }
}

const finding: NewFinding = {
  file: ' src\\cart.ts ',
  line: 3,
  priority: 'high',
  category: 'bug',
  summary: ' Total is wrong ',
  scenario: 'Two items',
  comment: 7,
}

test('what a call has produced is kept once, without secrets, and only for its owner', async () => {
  const { store, artifact } = openStore()
  const content = 'abc sk-secret\nAuthorization: Bearer 0123456789\npostgres://me:pass@host/db http://a:80/b'
  const write = { ...artifact, content, mimeType: 'Text/Plain' }
  const [kept, again] = await Promise.all([store.write(write), store.write(write)])
  expect(again).toEqual(kept)
  expect(await store.list('s1')).toEqual([kept])
  expect(kept).toMatchObject({ mimeType: 'text/plain', redactionState: 'redacted', retention: 'session' })
  const { stream } = await store.open('s1', artifact.ownerId, kept.artifactId)
  expect(await text(stream)).toBe(
    'abc [REDACTED]\nAuthorization: Bearer [REDACTED]\npostgres://me:[REDACTED]@host/db http://a:80/b',
  )
  await expect(store.open('s1', 'session:s1', kept.artifactId)).rejects.toThrow('Artifact ownership violation')
  await expect(store.open('s2', artifact.ownerId, kept.artifactId)).rejects.toThrow('Artifact not found')
  expect((await store.write(write)).artifactId).not.toBe(kept.artifactId)

  const { artifactId } = await store.write({ ...artifact, content: '{"a":1}', mimeType: 'application/json' })
  expect(await text((await store.open('s1', artifact.ownerId, artifactId)).stream)).toBe('{"a":1}')
})

test.each([
  ['Unsupported artifact MIME type: video/mp4', { mimeType: 'video/mp4' }],
  ['Invalid artifact filename.', { filename: 'Report.' }],
  ['Invalid artifact filename.', { filename: 'aux.txt' }],
  ['Invalid artifact filename.', { filename: '../report.txt' }],
  ['Invalid artifact findings count', { findings: [] }],
  ['Invalid finding file', { findings: [{ ...finding, file: 'a\\..\\b' }] }],
  ['Invalid finding line', { findings: [{ ...finding, line: 0 }] }],
  ['Invalid finding summary', { findings: [{ ...finding, summary: ' ' }] }],
  ['sessionId is not a safe relative path component.', { sessionId: '..' }],
])('%s: nothing is written', async (message, fields) => {
  const { store, artifact, folder } = openStore()
  await expect(store.write({ ...artifact, filename: 'report.txt', ...fields })).rejects.toThrow(message)
  expect(() => readdirSync(folder)).toThrow('ENOENT')
})

test('of many findings the most urgent are kept, and the status of each can change', async () => {
  const { store, artifact } = openStore()
  const minor = Array.from({ length: 100 }, (_, line) => ({ ...finding, priority: 'low' as const, line: line + 1 }))
  const { artifactId, findings } = await store.write({ ...artifact, findings: [...minor, finding] })
  expect(findings).toHaveLength(100)
  const stored = { ...finding, file: 'src/cart.ts', summary: 'Total is wrong', status: 'open' }
  expect(findings?.[0]).toEqual(stored)
  const close = (summary: string, line: number) =>
    store.updateFinding('s1', artifact.ownerId, artifactId, { ...stored, summary, line }, 'fixed')
  await Promise.all([close(stored.summary, 1), close(stored.summary, 2)])
  const [changed] = await store.list('s1')
  expect(changed?.findings?.filter(({ status }) => status === 'fixed')).toHaveLength(2)
  await expect(close('Total  is wrong', 3)).rejects.toThrow('Finding not found')
})

test('a purge removes what is kept no longer than up to there, and a damaged entry hides nothing', async () => {
  const { store, artifact, folder } = openStore()
  for (const retention of ['session', 'checkpoint', 'archive', 'export'] as const) {
    await store.write({ ...artifact, retention })
  }
  writeFileSync(join(folder, 'art_0123456789.json'), '{')
  expect(await store.purge('s1', 'checkpoint')).toBe(2)
  const left = await store.list('s1')
  expect(left.map(({ retention }) => retention).toSorted()).toEqual(['archive', 'export'])
  expect(readdirSync(folder)).toHaveLength(5)
  await store.remove('s1', artifact.ownerId, left[0]?.artifactId ?? '')
  expect(readdirSync(folder)).toHaveLength(3)
})
