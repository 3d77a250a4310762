/*
 * Checks what CoreSessionService keeps of a session and how it recovers when a part is lost. A
 * session lives in a database row, a manifest and a transcript, and the tests damage, move or
 * remove one of them and expect the others to make up for it. Each test has its own folder.
 * Several dispose the service, change the files behind its back, and go on with a new service or
 * with the same one, which opens its database again when it is next used. Process ids decide
 * whether a running session is still alive.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import type { ProviderMessage } from '@loomdesk/engine-shared'
import { loadSqliteDb } from '@loomdesk/engine-shared/db'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { SessionFiles } from '../artifacts/index.ts'
import { CompactionStore } from '../extensions/context/index.ts'
import { SessionContinuityStore } from '../extensions/continuity/index.ts'
import { CoreSessionService } from './coreSessionService.ts'
import type { RootSessionInput } from './types.ts'

let databaseDir: string
let sessionsDir: string
let service: CoreSessionService

beforeEach(() => {
  databaseDir = useFolder()
  sessionsDir = join(databaseDir, 'sessions')
  service = openService()
})
afterEach(async () => {
  await service.dispose()
})

/**
 * Takes the folders of the current test, so a second call within a test opens the same data, as a
 * later process would.
 */
function openService(): CoreSessionService {
  return new CoreSessionService({ databaseDir, sessionsDir })
}

/**
 * The process id is that of the test run, so a session counts as living unless a test passes
 * another one.
 */
function input(sessionId: string, fields: Partial<RootSessionInput> = {}): RootSessionInput {
  return {
    sessionId,
    source: 'test',
    pid: process.pid,
    interactive: true,
    provider: 'acme',
    model: 'acme-1',
    cwd: '/work',
    workspaceRoot: '/work',
    enableTools: true,
    enableSpawn: false,
    enableSquads: false,
    startedAt: '2027-01-01T00:00:00.000Z',
    ...fields,
  }
}

function say(id: string): ProviderMessage {
  return { id, role: 'user', content: id }
}

/**
 * Linux gives out ids up to 2^22 at most, so no process there can have this one.
 */
const DEAD_PID = 2 ** 30

test('a session keeps its start, title, metadata and messages when a later process goes on with it', async () => {
  // The title is made from this: without the tag, from the first line only, and with each run of
  // white space as one space, which gives "Fix the tests".
  const prompt = '<user_input mode="act">Fix  the\ttests\nand more</user_input>'
  await service.createRootSessionWithArtifacts(input('s1', { prompt, metadata: { checkpoint: 1 }, squadName: 'q' }))
  await service.persistSessionMessages('s1', [say('a')])
  await service.updateSessionStatus('s1', 'completed', 0)
  expect(await service.getSession('s1')).toMatchObject({
    status: 'completed',
    exitCode: 0,
    endedAt: expect.any(String),
  })
  await service.dispose()
  const folder = join(sessionsDir, 's1')
  // Names of files that were being written, one by this living process and one by a dead one.
  // Starting the session again clears away only the second, since the first may still be in use.
  const underWay = `s1.messages.json.${process.pid}.${crypto.randomUUID()}.tmp`
  for (const name of [underWay, underWay.replace(`${process.pid}`, `${DEAD_PID}`)])
    writeFileSync(join(folder, name), '')

  service = openService()
  // Differs from the first start in three ways: the earlier start time wins, the later model wins,
  // and the metadata of both are merged.
  const later = input('s1', {
    startedAt: '2027-02-02T00:00:00.000Z',
    model: 'acme-2',
    metadata: { clientMessageId: 'c' },
  })
  const { manifest, messagesPath } = await service.createRootSessionWithArtifacts(later)
  const kept = {
    startedAt: '2027-01-01T00:00:00.000Z',
    prompt,
    metadata: { title: 'Fix the tests', checkpoint: 1, clientMessageId: 'c' },
  }
  const session = await service.getSession('s1')
  // Going on with a session takes back its end, so the exit code 0 from before is gone too.
  expect(session).toMatchObject({ ...kept, status: 'running', model: 'acme-2', endedAt: null, exitCode: null })
  // The squad is not carried over: the later start names none.
  expect(session?.squadName).toBeUndefined()
  // The input gives only a single workspace root, from which this list is made.
  expect(session?.workspaceRoots).toEqual([{ rootId: 'root', path: '/work', owner: 's1' }])
  expect(manifest).toMatchObject({ started_at: kept.startedAt, metadata: kept.metadata, messages_path: messagesPath })
  expect(await service.readSessionMessages('s1')).toEqual([say('a')])
  expect(readdirSync(folder).toSorted()).toEqual(['s1.json', 's1.messages.json', underWay])
})

test('a new title or prompt reaches the database and the manifest, and an empty title removes it', async () => {
  await service.createRootSessionWithArtifacts(input('s1', { metadata: { cost: 1 } }))
  // Each read also compares the row with the manifest. The way through JSON drops undefined
  // fields, which a manifest read from a file cannot have.
  const read = async () => {
    const { prompt, metadata } = (await service.getSession('s1'))!
    const manifest = await service.readSessionManifest('s1')
    expect(manifest).toMatchObject(JSON.parse(JSON.stringify({ prompt, metadata })))
    return { prompt, metadata }
  }
  await service.updateSession({ sessionId: 's1', prompt: `Look ${'far '.repeat(20)}` })
  // The session had no title, so the new prompt gives one. Its 85 characters are cut to 49 and
  // "…", 50 in all.
  expect((await read()).metadata).toEqual({ cost: 1, title: `Look ${'far '.repeat(20)}`.slice(0, 49) + '…' })
  await service.updateSession({ sessionId: 's1', title: ' Mine ' })
  // New metadata replaces the old, but a title that it does not mention stays.
  await service.updateSession({ sessionId: 's1', metadata: { cost: 2 } })
  expect((await read()).metadata).toEqual({ cost: 2, title: 'Mine' })
  // With the title and all else gone, the metadata is undefined and not an empty object.
  await service.updateSession({ sessionId: 's1', title: ' ', metadata: null, prompt: null })
  expect(await read()).toEqual({ prompt: undefined, metadata: undefined })
  expect(await service.updateSession({ sessionId: 'unknown', title: 'x' })).toEqual({ updated: false })
})

describe('sessions whose process is gone', () => {
  test('end as failed when sessions are listed, and those of living processes go on', async () => {
    await service.createRootSessionWithArtifacts(input('mine'))
    await service.createRootSessionWithArtifacts(
      input('dead', { pid: DEAD_PID, startedAt: '2027-01-02T00:00:00.000Z' }),
    )
    // An idle session has not ended either, so it fails along with its process, while "ended"
    // below keeps its status.
    await service.createRootSessionWithArtifacts(input('idle', { pid: DEAD_PID }))
    await service.updateSessionStatus('idle', 'idle')
    await service.createRootSessionWithArtifacts(input('ended', { pid: DEAD_PID }))
    await service.updateSessionStatus('ended', 'completed')

    const sessions = await service.listSessions()
    // The newest start comes first, and this one is a day later than the others.
    expect(sessions[0]?.sessionId).toBe('dead')
    expect(Object.fromEntries(sessions.map(({ sessionId, status }) => [sessionId, status]))).toEqual({
      dead: 'failed',
      mine: 'running',
      idle: 'failed',
      ended: 'completed',
    })
    // The manifest gets the same end as the row, down to the time, and a marker that names the
    // dead process.
    expect(await service.readSessionManifest('dead')).toMatchObject({
      status: 'failed',
      exit_code: 1,
      ended_at: sessions[0]?.endedAt,
      metadata: { terminal_marker_pid: DEAD_PID, terminal_marker_at: sessions[0]?.endedAt },
    })
  })

  test('are told from those of another process that lives, also when its id has passed to a later one', async () => {
    // Runs in a Node process of its own. It prints a status once its session is stored, which
    // tells the test to go on, and the interval keeps it alive until it is killed.
    const program = `
      const { CoreSessionService } = await import(${JSON.stringify(import.meta.resolve('./coreSessionService.ts'))})
      const [databaseDir, sessionsDir, input] = process.argv.slice(1)
      const service = new CoreSessionService({ databaseDir, sessionsDir })
      await service.createRootSessionWithArtifacts({ ...JSON.parse(input), pid: process.pid })
      const [own] = await service.listSessions(1)
      console.log(own.status)
      setInterval(() => {}, 1000)`
    await service.createRootSessionWithArtifacts(input('mine'))
    // With "-e" there is no script path among the arguments, so the program finds its own from
    // index 1 on.
    const args = ['--input-type=module', '-e', program, databaseDir, sessionsDir, JSON.stringify(input('other'))]
    const other = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] })
    const readStatuses = async () => {
      const sessions = await service.listSessions()
      return Object.fromEntries(sessions.map(({ sessionId, status }) => [sessionId, status]))
    }
    await once(other.stdout, 'data')
    // Each process has listed the sessions by now, and neither has ended that of the other.
    expect(await readStatuses()).toEqual({ mine: 'running', other: 'running' })

    // As if the process that ran "mine" had died and its id had come to this one.
    const db = loadSqliteDb(join(databaseDir, 'sessions.db'))
    // The id alone still belongs to a living process, this one. Only the identity stored beside it
    // shows that the session was another's.
    db.exec("UPDATE sessions SET process_identity = 'an earlier run' WHERE session_id = 'mine'")
    db.close()
    // This signal cannot be caught, so the process has no chance to record an end for its session.
    other.kill('SIGKILL')
    await once(other, 'exit')
    expect(await readStatuses()).toEqual({ mine: 'failed', other: 'failed' })
  })
})

test('a transcript that was cut is kept aside, and only its session shows an error', async () => {
  const { messagesPath } = await service.createRootSessionWithArtifacts(input('cut'))
  await service.persistSessionMessages('cut', [say('a'), say('b')])
  // This session was never started and has only its files, which is enough to store and read
  // messages.
  await service.persistSessionMessages('whole', [say('c')])
  // The JSON now breaks off in the middle and cannot be parsed.
  truncateSync(messagesPath, 100)
  // The error comes once and names the copy. With the transcript moved there, the next read finds
  // none and gives an empty list.
  await expect(service.readSessionMessages('cut')).rejects.toThrow(`${messagesPath}.corrupt-0`)
  expect(readFileSync(`${messagesPath}.corrupt-0`)).toHaveLength(100)
  expect(await service.readSessionMessages('cut')).toEqual([])
  expect(await service.readSessionMessages('whole')).toEqual([say('c')])
})

test('a transcript is found under the name that its row has, also in a folder that was moved here', async () => {
  const { messagesPath } = await service.createRootSessionWithArtifacts(input('s1'))
  await service.persistSessionMessages('s1', [say('a')])
  await service.dispose()
  renameSync(messagesPath, join(sessionsDir, 's1', 'lead.messages.json'))
  const db = loadSqliteDb(join(databaseDir, 'sessions.db'))
  // A path from another machine, with backslashes. Only its last part is of use: the file is
  // looked up by that name in the session's folder here.
  db.exec(String.raw`UPDATE sessions SET messages_path = 'C:\data\sessions\s1\lead.messages.json'`)
  db.close()

  service = openService()
  expect(await service.readSessionMessages('s1')).toEqual([say('a')])
  await service.createRootSessionWithArtifacts(input('s1'))
  await service.persistSessionMessages('s1', [say('a'), say('b')])
  // Had the name in the row been ignored, a second transcript, "s1.messages.json", would stand
  // here.
  expect(readdirSync(join(sessionsDir, 's1')).toSorted()).toEqual(['lead.messages.json', 's1.json'])
})

test('a link in place of a session’s folder leads nothing elsewhere, hides no session and can be deleted', async () => {
  const elsewhere = useFolder()
  for (const id of ['s1', 's2']) await service.createRootSessionWithArtifacts(input(id))
  rmSync(join(sessionsDir, 's1'), { recursive: true })
  // On Windows a junction needs no special rights, as a link to a folder otherwise may. Other
  // systems ignore the type.
  symlinkSync(elsewhere, join(sessionsDir, 's1'), 'junction')
  writeFileSync(join(elsewhere, 'own.txt'), '')

  const boundary = { sessionId: 's1', idempotencyKey: 'k', tokensBefore: 2, tokensAfter: 1 }
  // Every one of these stores writes into the session's folder on its own, so each has to refuse
  // the link itself.
  const writes = [
    () => service.persistSessionMessages('s1', [say('a')]),
    () => new SessionFiles(sessionsDir).change('s1', async () => {}),
    () =>
      new CompactionStore({ sessionsDir }).commit({
        ...boundary,
        truncatedThroughMessageId: null,
        retainedFromMessageId: null,
      }),
    () => new SessionContinuityStore({ sessionsDir, now: () => '' }).markExtraction('s1', 'pending'),
  ]
  // The async wrapper turns an error that is thrown at once into a rejection, which "rejects"
  // needs.
  for (const write of writes) await expect(async () => write()).rejects.toThrow('Symlinked')
  expect((await service.listSessions()).map(({ sessionId }) => sessionId).toSorted()).toEqual(['s1', 's2'])
  expect(await service.deleteSession('s1')).toEqual({ deleted: true })
  // Deleting takes away the link and not what it leads to, so the other folder keeps its file.
  expect([readdirSync(sessionsDir), readdirSync(elsewhere)]).toEqual([['s2'], ['own.txt']])
})

describe('a damaged database', () => {
  // The first has no SQLite header at all. The second keeps its header but, with the usual pages
  // of 4096 bytes, ends within the third page.
  test.each([
    { name: 'that is none', damage: (path: string) => writeFileSync(path, 'x'.repeat(5000)) },
    { name: 'that was cut', damage: (path: string) => truncateSync(path, 9000) },
  ])('$name is moved aside, and the sessions come back from their manifests', async ({ damage }) => {
    await service.createRootSessionWithArtifacts(input('s1', { prompt: 'Hello', squadName: 'q' }))
    await service.createRootSessionWithArtifacts(input('s2', { pid: DEAD_PID, startedAt: '2026' }))
    const before = await service.getSession('s1')
    await service.dispose()
    damage(join(databaseDir, 'sessions.db'))
    // Neither a half-written manifest nor a plain file among the session folders may disturb the
    // rebuilding.
    writeFileSync(join(sessionsDir, 's2', 's2.json.tmp'), '')
    writeFileSync(join(sessionsDir, 'stray'), '')

    expect((await service.listSessions()).map(({ sessionId, status }) => [sessionId, status])).toEqual([
      ['s1', 'running'],
      ['s2', 'failed'],
    ])
    // Apart from the time of the update, the row is the same as before, so a manifest has to hold
    // all that a row does.
    expect(await service.getSession('s1')).toEqual({ ...before, updatedAt: expect.any(String) })
    expect(readdirSync(databaseDir)).toContain('sessions.db.corrupt-0')
  })
})

test('sessions go on without their database, which follows once it opens again', async () => {
  const path = join(databaseDir, 'sessions.db')
  for (const id of ['changed', 'deleted', 'kept']) await service.createRootSessionWithArtifacts(input(id))
  await service.dispose()
  renameSync(path, `${path}.away`)
  // SQLite cannot open a folder, so from here on there is no database to work with, while the real
  // one waits under another name.
  mkdirSync(path)

  // These come from the manifests alone.
  expect(await service.listSessions()).toHaveLength(3)
  await service.updateSessionStatus('changed', 'completed', 0, { checkpoint: 'new' })
  await service.createRootSessionWithArtifacts(input('new', { startedAt: '2027-01-02T00:00:00.000Z' }))
  await service.createRootSessionWithArtifacts(input('new__agent', { parentSessionId: 'new' }))
  await service.deleteSession('deleted')
  const meanwhile = await service.listSessions()
  expect(meanwhile.map(({ sessionId }) => sessionId).toSorted()).toEqual(['changed', 'kept', 'new', 'new__agent'])

  await service.dispose()
  rmSync(path, { recursive: true })
  // The database that returns knows nothing of the meantime: it still has the row of "deleted",
  // the old status of "changed", and neither of the new sessions.
  renameSync(`${path}.away`, path)
  const after = await service.listSessions()
  // By the first listing the rows have caught up with the files, including the deletion.
  expect(after.toSorted(byId)).toEqual(
    meanwhile.toSorted(byId).map((row) => expect.objectContaining({ ...row, updatedAt: expect.any(String) })),
  )
  // What was caught up must not be applied a second time: after another opening, this later status
  // stands and is not set back to "completed".
  await service.updateSessionStatus('changed', 'failed', 1)
  await service.dispose()
  expect(await service.getSession('changed')).toMatchObject({ status: 'failed', metadata: { checkpoint: 'new' } })
})

/**
 * Tests run only after the whole module has been evaluated, so the one above can already use this.
 */
const byId = (a: { sessionId: string }, b: { sessionId: string }) => (a.sessionId < b.sessionId ? -1 : 1)

test('a database of an earlier version gets the columns that it lacks', async () => {
  const db = loadSqliteDb(join(databaseDir, 'sessions.db'))
  // The row has metadata that is a list and not an object, which must not keep the session from
  // being listed.
  db.exec(`CREATE TABLE sessions (session_id TEXT PRIMARY KEY, started_at TEXT, cwd TEXT, status TEXT, metadata_json TEXT);
    INSERT INTO sessions VALUES ('old', '2020', '/old', 'completed', '[1]')`)
  db.close()
  // The missing columns are filled in: the workspace root comes from the working folder, and the
  // session counts as no subagent.
  expect(await service.listSessions()).toMatchObject([{ sessionId: 'old', workspaceRoot: '/old', isSubagent: false }])
  await service.createRootSessionWithArtifacts(input('new'))
  expect(await service.listSessions()).toHaveLength(2)
})

test('a session of an earlier version can go on without its folder', async () => {
  await service.createRootSessionWithArtifacts(input('s1'))
  // The row stays. Reading then gives no messages and no costs, rather than an error.
  rmSync(join(sessionsDir, 's1'), { recursive: true })
  expect(await service.readSessionMessages('s1')).toEqual([])
  expect(await service.summarizeUsageOfHelpers('s1')).toMatchObject({ totalCost: 0 })
})

test('deleting removes the files and the row, also of a session that has lost one of them, and never anything else', async () => {
  await service.createRootSessionWithArtifacts(input('s1'))
  // Writes a transcript without a row in the database.
  await service.replaceSessionMessages('files only', [say('a')])
  // Deliberately not awaited: the deletion comes while the write is under way, and no folder may
  // be left or come back afterwards.
  const writing = service.persistSessionMessages('s1', [say('a')])
  // The spaces around the id are trimmed before the session is looked up.
  expect(await service.deleteSession(' s1 ')).toEqual({ deleted: true })
  await writing
  expect(await service.deleteSession('s1')).toEqual({ deleted: false })
  expect(await service.deleteSession('files only')).toEqual({ deleted: true })
  expect(readdirSync(sessionsDir)).toEqual([])

  // Joined to the sessions folder, a blank id could stand for that folder itself, and ".." for the
  // one above it, which holds the database. Both are refused before anything is removed.
  await expect(service.deleteSession(' ')).rejects.toThrow('session id is required')
  await expect(service.deleteSession('..')).rejects.toThrow('not a safe')
  expect(existsSync(databaseDir)).toBe(true)
})
