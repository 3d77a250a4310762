/*
 * Runs `session:storageList` and `session:storageDelete` against real folders in a prepared data
 * directory, and checks both the answers and what is left on the disk. Folders, manifests and
 * journals are written straight into `sessions` and `session-deletions`, to produce states such as
 * a folder without a record or an unreadable journal. The deletion test starts the application
 * twice on one directory, so that sessions created through one instance are deleted through the
 * other.
 */
import { mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { isTurnEnd } from './openSessions.fixture.ts'
import { prepareWorld } from './prepareWorld.fixture.ts'
import type { SessionModule } from './sessionModule.ts'

test('sessions are listed with what they take and how long agents worked in them, deleted ones by their last title', async () => {
  const { dataDir, server, project, start } = await prepareWorld()
  server.play(['Hi.'])
  const { create, sessions, event, invoke } = await start()
  const write = (sessionId: string, name: string, bytes: number) =>
    writeFileSync(join(dataDir, 'sessions', sessionId, name), 'x'.repeat(bytes))

  const { id: sessionId } = create(project, { title: 'Fix the gateway' })
  await sessions.delivery.send({ sessionId, text: 'Hello' })
  await event(isTurnEnd)
  await sessions.endings.stop(sessionId)
  write(sessionId, `${sessionId}.messages.json`, 3_000)
  // Measured once the transcript has its 3,000 bytes, so the size of what the session wrote by
  // itself need not be known: later only the 10,000 bytes of the nested file may be added.
  const [before] = await invoke('session:storageList')
  mkdirSync(join(dataDir, 'sessions', sessionId, 'deep', 'down'), { recursive: true })
  write(sessionId, 'deep/down/file', 10_000)
  // If the measuring followed this link back to the data directory, the sizes below would grow by
  // more than 10,000 bytes.
  symlinkSync(dataDir, join(dataDir, 'sessions', sessionId, 'elsewhere'))

  mkdirSync(join(dataDir, 'sessions', 'left'))
  write('left', 'picture', 20_000)
  mkdirSync(join(dataDir, 'sessions', 'lost'))
  const manifest = { session_id: 'lost', interactive: true, cwd: '/', workspace_root: '/', metadata: { title: 'Lost' } }
  write('lost', 'picture', 1_000)
  // A manifest gives the folder a title but no record in the store, so `lost` is still listed as
  // an orphan.
  writeFileSync(join(dataDir, 'sessions', 'lost', 'lost.json'), JSON.stringify(manifest))

  const unknown = { transcriptBytes: 0, orphan: true, durationMs: 0, truncated: false }
  expect(await invoke('session:storageList')).toEqual([
    { ...unknown, sessionId: 'left', title: undefined, artifactBytes: 20_000, totalBytes: 20_000 },
    {
      sessionId,
      title: 'Fix the gateway',
      transcriptBytes: 3_000,
      artifactBytes: before!.artifactBytes + 10_000,
      totalBytes: before!.totalBytes + 10_000,
      orphan: false,
      durationMs: sessions.turnLog.read(sessionId)[0]!.durationMs,
      truncated: false,
    },
    expect.objectContaining({ ...unknown, sessionId: 'lost', title: 'Lost' }),
  ])
})

test('of sessions that are deleted together, each is gone or named, and no other is touched', async () => {
  const { dataDir, server, project, start } = await prepareWorld()
  server.play({ wait: [[{ wait: Infinity }]] })
  const backups: SessionModule = {
    removal: {
      name: 'backups',
      // `stuck` is declared further down, which works because this runs only during a deletion.
      remove([sessionId]) {
        if (sessionId === stuck) throw new Error('The drive is not there.')
      },
    },
  }
  const [here, elsewhere] = [await start({ modules: [backups] }), await start()]
  const create = () => {
    const { id } = elsewhere.create(project)
    mkdirSync(join(dataDir, 'sessions', id), { recursive: true })
    writeFileSync(join(dataDir, 'sessions', id, 'picture'), 'x'.repeat(1_000))
    return id
  }
  const [resting, working, stuck, damaged, orphan, kept] = [create(), create(), create(), create(), create(), create()]
  // Takes away the record alone; the folder stays and becomes an orphan.
  elsewhere.sessions.store.remove(orphan)
  await elsewhere.sessions.delivery.send({ sessionId: working, text: 'wait' })
  mkdirSync(join(dataDir, 'session-deletions'), { recursive: true })
  writeFileSync(join(dataDir, 'session-deletions', `${damaged}.json`), '{')

  // `x/../` would lead to the folder of `kept`, and `..` to the data directory itself. `resting`
  // comes twice but may be reported only once.
  const sessionIds = [damaged, stuck, resting, working, orphan, `x/../${kept}`, '..', resting]
  const { deleted, freedBytes, failures } = await here.invoke('session:storageDelete', { sessionIds })
  expect(deleted).toEqual([resting, working, orphan])
  // Four folders of at least 1,000 bytes are gone: those of the three deleted sessions and that of
  // `stuck`, whose removal failed only in the backups.
  expect(freedBytes).toBeGreaterThanOrEqual(4_000)
  expect(failures).toEqual([
    { sessionId: damaged, error: expect.stringContaining('journal is corrupt'), isPending: false },
    { sessionId: stuck, error: 'The drive is not there.', isPending: true },
    { sessionId: `x/../${kept}`, error: expect.any(String), isPending: false },
    { sessionId: '..', error: expect.any(String), isPending: false },
  ])
  expect(readdirSync(join(dataDir, 'sessions')).toSorted()).toEqual([damaged, kept].toSorted())
  expect(elsewhere.sessions.turns.get(working)).toBeUndefined()
  // `damaged` keeps its record, which is why its failure is not pending, and `kept` was never
  // touched.
  expect(here.sessions.store.list()).toHaveLength(2)
})
