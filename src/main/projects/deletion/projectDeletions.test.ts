/*
 * Runs ProjectDeletions against a real data folder and an account service kept in memory, to check
 * that a deletion ends whole or complete whatever interrupts it. openWorld lays out the files and
 * holds what outlives a restart. Each call of its start builds new journals and a new
 * ProjectDeletions over the same folder, so only what was written to disk or to the service
 * carries over. The tests delete, interrupt or refuse, start again, and compare the files that
 * remain with the calls that the service got.
 */
import { cpSync, existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ProjectFailure } from '@loomdesk/ipc/areas/project'
import { expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { killAfter } from '../../../../test/support/killAfter.ts'
import { openTestBase, type TestBase } from '../../../../test/support/serviceBase.ts'
import type { SessionRecord } from '../../sessions/index.ts'
import { ProjectDeletionJournals } from './projectDeletionJournal.ts'
import { ProjectDeletions } from './projectDeletions.ts'

test('A project goes with its sessions and files, and nothing can bring it back', async () => {
  const { start, left, service } = openWorld()
  const { deletions, journals } = start()
  // Taken before the deletion, so that the comparison below shows project b untouched.
  const rest = left('b')
  const gone = { ok: true, deletedSessionIds: ['a1', 'a2'] }
  const withArtifacts = { ...gone, trashedArtifacts: 1 }
  // Both calls start before either ends, so the second gets the promise of the first. That is why
  // the answers match, artifact count included, and the service is asked once.
  expect(
    await Promise.all([deletions.deleteProjectWithSessions('a'), deletions.deleteProjectWithSessions('a')]),
  ).toEqual([withArtifacts, withArtifacts])
  expect([left('a'), left('b')]).toEqual([[], rest])
  // A new start has only the tombstone to go by. It still names the sessions, but holds no count
  // of artifacts, so trashedArtifacts is absent here.
  expect(await start().deletions.deleteProjectWithSessions('a')).toEqual(gone)
  expect(service.calls).toBe(1)
  expect(() => journals.withProjectTransaction('a', () => {})).toThrow('was deleted and cannot receive new')
  expect(() => journals.assertSessionProjectIsOperable('a', 'a1')).toThrow('session a1 cannot run')
  expect(journals.withProjectTransaction('b', () => 'open')).toBe('open')
})

test('Killed after any step, the project is whole or is gone at the next start, with the copies that were given up', async () => {
  const { start, left, service, dataDir } = openWorld()
  const listCopies = () => readdirSync(join(dataDir, 'copies'))
  const copies = listCopies()
  const template = useFolder()
  cpSync(dataDir, template, { recursive: true })
  const whole = left('a')
  const rest = left('b')
  const outcomes: string[] = []
  for (;;) {
    // Each round begins from the same untouched files, since the round before has changed them.
    rmSync(dataDir, { recursive: true })
    cpSync(template, dataDir, { recursive: true })
    // The service lives in memory and is not restored with the folder, so a project deleted in the
    // last round has to be put back.
    service.projects.add('a')
    const { deletions } = start()
    // The number of outcomes so far is also the step to stop at: round 0 passes 0, round 1 passes
    // 1. The loop ends at the first falsy answer.
    if (!(await killAfter(outcomes.length, dataDir, () => deletions.deleteProjectWithSessions('a', ['a1'])))) break

    const next = start()
    // Recovery passes no choice of worktrees, so the copy of a1 can only go if the journal has
    // kept that choice.
    await next.deletions.recoverPendingProjectDeletions()
    expect(next.journals.listProjectDeletions()).toEqual([])
    expect(left('b')).toEqual(rest)
    const isWhole = service.projects.has('a')
    expect(left('a')).toEqual(isWhole ? whole : [])
    // Only a1 was named, so the copy of a2 stays even when its session is deleted.
    expect(listCopies()).toEqual(isWhole ? copies : copies.filter((name) => name !== 'a1'))
    outcomes.push(isWhole ? 'whole' : 'gone')
  }
  // Index of the first round that ended without the project; up to there no interruption had begun
  // the deletion for good.
  const begun = outcomes.indexOf('gone')
  expect(begun).toBeGreaterThan(3)
  expect(outcomes.length - begun).toBeGreaterThan(20)
  // There is one turning point: once a round ends in gone, no later one ends in whole.
  expect(outcomes.lastIndexOf('whole')).toBe(begun - 1)
})

test('Without the list of its plans nothing begins', async () => {
  const { start, left, service } = openWorld()
  const { deletions, journals } = start()
  service.projects.delete('a')
  expect(await deletions.deleteProjectWithSessions('a')).toEqual({ ok: false, error: 'not_found' })
  // prepare answers not_found before a journal is written, so all four entries remain: one
  // artifact, one project file and two sessions.
  expect([service.calls, left('a').length]).toEqual([0, 4])
  expect(journals.withProjectTransaction('a', () => 'open')).toBe('open')
})

test.each<[ProjectFailure[], { isOpen: boolean }]>([
  [['not_allowed'], { isOpen: true }],
  [['too_many_requests'], { isOpen: true }],
  [['offline'], { isOpen: false }],
  [['server_error'], { isOpen: false }],
  // The person has lost the right to delete it meanwhile.
  [['offline', 'not_allowed'], { isOpen: true }],
  [['offline', 'offline'], { isOpen: false }],
])('After %j the project is open again: %j', async (refusals, { isOpen }) => {
  const { start, left, service } = openWorld()
  const { deletions, journals } = start()
  const whole = left('a')
  service.refusals.push(...refusals)
  // One attempt for each refusal. After offline the journal stays as an intent, so a following
  // not_allowed is not a first attempt, and the project is opened only because prepare still finds
  // it.
  for (const error of refusals)
    expect(await deletions.deleteProjectWithSessions('a')).toMatchObject({ ok: false, error })
  expect(left('a')).toEqual(whole)
  // Being async, it turns a synchronous throw into a rejection, so that the open and the closed
  // case can both be compared as text.
  const enter = async () => journals.withProjectTransaction('a', () => 'open')
  await expect(enter().catch(String)).resolves.toContain(isOpen ? 'open' : 'deletion is pending (intent)')

  expect(await start().deletions.deleteProjectWithSessions('a')).toMatchObject({ ok: true })
  expect(left('a')).toEqual([])
})

test('Another account, for which there is no such project, does not finish the deletion', async () => {
  const { start, left, service } = openWorld()
  // Leaves a journal in the intent phase that carries the account id ada.
  service.refusals.push('offline')
  await start().deletions.deleteProjectWithSessions('a')
  service.projects.delete('a')
  const { deletions, account } = start()
  // The id is read anew at each attempt, so this change takes effect without another start.
  account.id = 'grace'
  await expect(deletions.recoverPendingProjectDeletions()).rejects.toThrow('recovery failed: a: not_allowed')
  expect(left('a')).toHaveLength(4)
  account.id = 'ada'
  // The service answers not_found to ada, which counts as deleted, and the files go.
  await deletions.recoverPendingProjectDeletions()
  expect(left('a')).toEqual([])
})

test.each([
  ['sessions/a1', ['artifacts/a', 'projects/a', 'sessions/a1']],
  ['projects/a', ['artifacts/a', 'projects/a']],
])('What is left of %s goes at the next start, without the account service', async (name, files) => {
  const { start, left, service } = openWorld()
  const { deletions, broken } = start()
  // With sessions/a1 broken, a2 still goes, but the project file and the artifacts wait for clean
  // sessions. With projects/a broken, both sessions are gone and only the artifacts wait.
  broken.add(name)
  const pending = { ok: false, error: 'server_error', deletionPending: true }
  expect(await deletions.deleteProjectWithSessions('a')).toEqual(pending)
  expect(left('a')).toEqual(files)
  await start().deletions.recoverPendingProjectDeletions()
  // The journal already says remote_deleted, so the second start cleans up without a second call.
  expect([left('a'), service.calls]).toEqual([[], 1])
})

/** Two projects with two sessions each. What the account service has outlives the application. */
function openWorld() {
  const base = openTestBase({ now: () => 1234 })
  const { dataDir } = base
  const service: Service = { projects: new Set(['a', 'b']), calls: 0, refusals: [] }
  for (const projectId of service.projects) {
    for (const id of [`${projectId}1`, `${projectId}2`]) {
      for (const folder of ['sessions', 'copies']) mkdirSync(join(dataDir, folder, id), { recursive: true })
    }
    for (const folder of ['projects', 'artifacts']) {
      mkdirSync(join(dataDir, folder), { recursive: true })
      writeFileSync(join(dataDir, folder, projectId), '')
    }
  }
  return {
    dataDir,
    service,
    start: () => startApplication(base, service),
    // Matches by the first letter, which works because session ids begin with their project's id.
    // Copies are not listed here.
    left: (projectId: string) =>
      ['artifacts', 'projects', 'sessions'].flatMap((folder) =>
        readdirSync(join(dataDir, folder))
          .filter((name) => name.startsWith(projectId))
          .map((name) => `${folder}/${name}`),
      ),
  }
}

interface Service {
  projects: Set<string>
  calls: number
  refusals: ProjectFailure[]
}

/** Earlier runs count as dead. */
function startApplication(base: TestBase, service: Service) {
  const journals = new ProjectDeletionJournals(base.dataDir)
  // Belongs to one start, so whatever was busy can be removed after the next.
  const broken = new Set<string>()
  const account = { id: 'ada' }
  const remove = (name: string) => {
    if (broken.has(name)) throw new Error(`${name} is busy`)
    // With force, a missing path is no error, so a removal can be repeated after an interruption.
    rmSync(join(base.dataDir, name), { recursive: true, force: true })
  }
  const deletions = new ProjectDeletions({
    ...base,
    journals,
    resolveAccountId: () => account.id,
    sessions: {
      store: {
        refreshSessionsFromDisk() {},
        // Reads the folder at each call, so a session whose folder is gone has no record any more.
        records: () =>
          readdirSync(join(base.dataDir, 'sessions')).map(
            (id) => ({ id, projectId: id[0], role: 'chat', projectPath: '/', workspaceRoot: '/' }) as SessionRecord,
          ),
      },
      endings: {
        async deleteSession(sessionId, removeWorktree) {
          if (removeWorktree) remove(`copies/${sessionId}`)
          remove(`sessions/${sessionId}`)
          return { sessionId, deleted: [], failures: [] }
        },
      },
    },
    // The path given here is kept in the journal and comes back as the folder of trashArtifacts.
    prepare: async (projectId) =>
      service.projects.has(projectId) ? { ok: true, projectPath: 'artifacts' } : { ok: false, error: 'not_found' },
    async deleteRemote(projectId) {
      service.calls++
      const error = service.refusals.shift()
      if (error) return { ok: false, error }
      return service.projects.delete(projectId) ? { ok: true } : { ok: false, error: 'not_found' }
    },
    listRemovals: () => [{ name: 'projects', remove: (projectId) => remove(`projects/${projectId}`) }],
    async trashArtifacts(projectId, folder) {
      // Looked up before the removal, so a repeated call counts 0.
      const isThere = existsSync(join(base.dataDir, folder, projectId))
      remove(`${folder}/${projectId}`)
      return Number(isThere)
    },
  })
  return { journals, broken, account, deletions }
}
