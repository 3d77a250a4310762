/*
 * Checks `listSessionHistory` against two hosts. The first test uses a `CoreSessionService` on a
 * fresh folder, with real files that can be damaged; the second wraps a `MemorySessionService` so
 * that its listing knows fewer sessions than its manifests. Both build sessions with `input` and
 * take messages from `conversation`, whose values the expected titles, models and costs derive
 * from.
 */
import { readFileSync, statSync, truncateSync } from 'node:fs'
import { join } from 'node:path'
import type { ProviderMessage } from '@loomdesk/engine-shared'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { CoreSessionService } from './coreSessionService.ts'
import { MemorySessionService } from './memorySessionService.ts'
import { listSessionHistory } from './sessionHistory.ts'
import type { RootSessionInput } from './types.ts'

/**
 * This is 1,073,741,824, above the highest process id that Linux gives out (4,194,304), so no
 * process there has it.
 */
const DEAD_PID = 2 ** 30

let databaseDir: string
let service: CoreSessionService

beforeEach(() => {
  databaseDir = useFolder()
  service = new CoreSessionService({ databaseDir, sessionsDir: join(databaseDir, 'sessions') })
})
afterEach(() => service.dispose())

/**
 * `day` must be a single digit, as it follows a fixed 0 in the date. The empty provider and model
 * count as unknown, and the current pid keeps a session from being taken for idle.
 */
function input(sessionId: string, day: number, fields: Partial<RootSessionInput> = {}): RootSessionInput {
  return {
    sessionId,
    source: 'test',
    pid: process.pid,
    interactive: true,
    provider: '',
    model: '',
    cwd: '/work',
    workspaceRoot: '/work',
    enableTools: true,
    enableSpawn: false,
    enableSquads: false,
    startedAt: `2027-01-0${day}T00:00:00.000Z`,
    ...fields,
  }
}

/**
 * Tells a title from the command, a model from message 2, since the later message 3 names none,
 * and a cost of 2 + 0.5 = 2.5.
 */
const conversation: ProviderMessage[] = [
  { id: '1', role: 'user', content: '<user_command slash="deploy">now</user_command>' },
  { id: '2', role: 'assistant', content: 'Done.', modelInfo: { id: 'acme-1', provider: 'acme' }, metrics: { cost: 2 } },
  { id: '3', role: 'assistant', content: 'Bye.', metrics: { cost: 0.5 } },
]

test('every session is listed, newest first, with what its conversation tells and the list lacks', async () => {
  await service.createRootSessionWithArtifacts(input('told', 1))
  await service.createRootSessionWithArtifacts(input('free', 2, { prompt: 'Hello', provider: 'own', model: 'own-1' }))
  await service.createRootSessionWithArtifacts(input('damaged', 3, { prompt: 'Broken' }))
  await service.createRootSessionWithArtifacts(input('killed', 4, { pid: DEAD_PID }))
  // Starts last but has a parent, so the plain listing must leave it out.
  await service.createRootSessionWithArtifacts(input('told__agent', 5, { parentSessionId: 'told' }))
  // `killed` gets no conversation, so its title and cost stay undefined below.
  for (const id of ['told', 'free', 'damaged']) await service.persistSessionMessages(id, conversation)
  // A cost of 0 is known and must not give way to the 2.5 of the conversation.
  await service.updateSessionStatus('free', 'completed', 0, { totalCost: 0 })
  const transcript = join(databaseDir, 'sessions', 'damaged', 'damaged.messages.json')
  // Half a file is no valid JSON, so `damaged` must be listed with just what its record knows.
  truncateSync(transcript, Math.floor(statSync(transcript).size / 2))
  const half = readFileSync(transcript, 'utf8')

  const rows = await listSessionHistory(service)
  expect(rows.map(({ sessionId, status, provider, model }) => [sessionId, status, provider, model])).toStrictEqual([
    ['killed', 'failed', '', ''],
    ['damaged', 'running', '', ''],
    ['free', 'completed', 'own', 'own-1'],
    ['told', 'running', 'acme', 'acme-1'],
  ])
  expect(rows.map(({ metadata }) => [metadata?.title, metadata?.totalCost])).toStrictEqual([
    [undefined, undefined],
    ['Broken', undefined],
    ['Hello', 0],
    ['/deploy now', 2.5],
  ])
  // Listing only peeks: the damaged transcript must keep its place and its content.
  expect(readFileSync(transcript, 'utf8')).toBe(half)
  // With sub-agents included, the session of day 5 is the newest and fills the limit of 1.
  await expect(listSessionHistory(service, { limit: 1, includeSubagents: true })).resolves.toMatchObject([
    { sessionId: 'told__agent' },
  ])
})

test('sessions that only have a manifest are found on demand, and rest when an old answer is the last word', async () => {
  const host = new MemorySessionService()
  // An answer is old once its `ts` lies more than 600,000 ms behind the clock.
  const answer = { ...conversation[2]!, ts: Date.parse('2027-01-01') }
  // The first two start at the same moment, so the 13-digit numbers in their ids decide the order:
  // the one ending in 2 comes first. `busy` ends with a request, not an answer, and so stays
  // `running`.
  for (const [index, id] of ['s1000000000001', 's1000000000002', 'busy'].entries()) {
    await host.createRootSessionWithArtifacts(input(id, index === 2 ? 2 : 1, { pid: DEAD_PID }))
    await host.persistSessionMessages(id, id === 'busy' ? [answer, { role: 'user', content: 'Go on.' }] : [answer])
  }
  // The listing knows one session while the manifests know three, which makes the fallback matter.
  const partial = {
    listSessions: async () => (await host.listSessions()).filter(({ sessionId }) => sessionId === 's1000000000001'),
    listSessionManifests: () => host.listSessionManifests(),
    peekSessionMessages: (sessionId: string) => host.peekSessionMessages(sessionId),
  }
  const list = async (options: object) =>
    (await listSessionHistory(partial, options)).map(({ sessionId, status }) => [sessionId, status])
  // Even without hydration the messages of a running interactive session are read, since its
  // status depends on them.
  await expect(list({ hydrate: false })).resolves.toStrictEqual([['s1000000000001', 'idle']])
  await expect(list({ includeManifestFallback: true })).resolves.toStrictEqual([
    ['busy', 'running'],
    ['s1000000000002', 'idle'],
    ['s1000000000001', 'idle'],
  ])
  // With a limit of 0 the 0 known rows are not too few, so the manifests are not consulted.
  await expect(list({ limit: 0, includeManifestFallback: true })).resolves.toStrictEqual([])
})
