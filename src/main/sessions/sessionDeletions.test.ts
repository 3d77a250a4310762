import fs, { cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { killAfter } from '../../../test/support/killAfter.ts'
import type { Logger } from '../platform/index.ts'
import { SessionAccess } from './access/sessionAccess.ts'
import { writeSessionDeletionJournal } from './deletionJournal.ts'
import { newRecord } from './newRecord.fixture.ts'
import type { SessionModule } from './sessionModule.ts'
import { SessionDeletions } from './sessionDeletions.ts'
import { SessionStore } from './sessionStore.ts'
import { SessionSurfaceRegistry } from './surfaces/sessionSurfaceRegistry.ts'

let dataDir: string
beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'session-deletions-'))
})
afterEach(() => rmSync(dataDir, { recursive: true }))

/**
 * Shared by the tests and not cleared between them, so the exact comparison in the last test also
 * needs the earlier ones to have logged no error.
 */
const errors: string[] = []
const log: Logger = {
  debug() {},
  info() {},
  warn() {},
  error: (_, message) => errors.push(message),
  isLevelEnabled: () => true,
}

/** One run of the application on the data directory. Earlier runs count as dead. */
function startApplication(run = 'first', others: readonly SessionModule[] = []) {
  const steps: string[] = []
  const broken = new Set<string>()
  const step = async (name: string) => {
    // The name is noted before the failure, so the list also shows attempts that failed.
    steps.push(name)
    if (broken.has(name)) throw new Error(`${name} is busy`)
  }
  const store = new SessionStore({ dataDir, broadcast() {}, now: () => 1, log })
  const surfaces = new SessionSurfaceRegistry({
    dataDir,
    log,
    owner: { pid: process.pid, processIdentity: run, token: run },
    ownerIsAlive: ({ processIdentity }) => processIdentity === run,
    terminateProcess() {},
  })
  void surfaces.initialize([])
  const engines = { isStarted: () => true, releaseEngine() {}, whileClaimed: <T>(_: string, work: () => T) => work() }
  const turns = (sessionId: string) => join(dataDir, 'turns', `${sessionId}.json`)
  const modules: SessionModule[] = [
    {
      async close(sessionId, reason) {
        // This comes before the browser cleanup, so when "surfaces" is broken, closing fails with
        // the browsers still untouched.
        await step('surfaces')
        // As the built-in browser does.
        if (reason === 'deleted') await surfaces.browsers.cleanupBrowsers(sessionId, () => {})
      },
      removal: {
        name: 'turns',
        // This removal has no listTargets, so the cleanup hands it the session id as its single
        // target.
        async remove([sessionId = '']) {
          await step('turns')
          // With force, a file that is already gone is no error. A deletion that is taken up again
          // may repeat this step.
          fs.rmSync(turns(sessionId), { force: true })
        },
      },
    },
    ...others,
  ]
  const access = new SessionAccess({ dataDir, store, engines, modules, sessionSurfaceRegistration: surfaces, log })
  const deletions = new SessionDeletions({
    dataDir,
    store,
    surfaces,
    access,
    engine: {
      stop: () => step('stop'),
      async delete(sessionId) {
        await step('delete')
        fs.rmSync(join(dataDir, 'engine', sessionId), { force: true })
      },
    },
    isEngineStarted: () => true,
    approvals: { invalidatePendingApprovals: () => steps.push('approvals') },
    modules,
    log,
  })
  // Registers the surfaces before adding the record, as SessionCreation does, and leaves a file in
  // each place that a deletion has to empty: the session's folder, the engine's and the one for
  // turns.
  const create = (sessionId: string) => {
    surfaces.registerSession(sessionId)
    store.add(newRecord(sessionId))
    for (const folder of [join('sessions', sessionId), 'engine', 'turns']) {
      mkdirSync(join(dataDir, folder), { recursive: true })
    }
    writeFileSync(join(dataDir, 'sessions', sessionId, `${sessionId}.messages.json`), '[]')
    writeFileSync(join(dataDir, 'engine', sessionId), '')
    writeFileSync(turns(sessionId), '[]')
  }
  return { steps, broken, store, surfaces, access, deletions, create }
}

/** The files with a session's id in their path. */
function filesOf(sessionId: string): string[] {
  // Matches the id anywhere in the relative path, folders included, so no test may use an id that
  // is part of another one. Sorting keeps the comparisons independent of the order on disk.
  return readdirSync(dataDir, { recursive: true, encoding: 'utf8' })
    .filter((path) => path.includes(sessionId))
    .toSorted()
}

/**
 * What stays behind on purpose: it lets the registry refuse a deleted id when something tries to
 * claim an engine for it again.
 */
const marker = (sessionId: string) => join('session-surfaces', `session-${sessionId}.json`)

describe('Deleting a session', () => {
  test('ends what may write for it, removes all it has left, and leaves other sessions alone', async () => {
    const { create, deletions, surfaces, store, steps } = startApplication()
    create('alpha')
    create('beta')
    const beta = filesOf('beta')
    surfaces.engines.claimEngine('alpha')

    expect(await deletions.deleteSession('alpha')).toEqual({
      sessionId: 'alpha',
      deleted: ['session_record', 'surfaces', 'engine', 'surface_tombstone', 'session_files', 'turns'],
      failures: [],
    })
    // Approvals go first because a tool waiting for an answer would hold the engine. Turns come
    // last, since nothing may be removed while something could still write it.
    expect(steps).toEqual(['approvals', 'stop', 'surfaces', 'delete', 'turns'])
    expect(filesOf('alpha')).toEqual([marker('alpha')])
    expect(() => surfaces.engines.claimEngine('alpha')).toThrow('was deleted')
    expect(filesOf('beta')).toEqual(beta)
    expect(store.list().map(({ id }) => id)).toEqual(['beta'])
    // With neither a record nor a journal left, a repeated call answers with empty lists instead
    // of failing.
    expect(await deletions.deleteSession('alpha')).toMatchObject({ deleted: [], failures: [] })
  })

  test('killed after any step leaves the session whole or is finished at the next start', async () => {
    const { create } = startApplication()
    create('alpha')
    create('beta')
    // Each round starts from this same copy, kept outside the data directory because that is wiped
    // every time.
    const template = mkdtempSync(join(tmpdir(), 'session-deletions-template-'))
    cpSync(dataDir, template, { recursive: true })
    const outcomes: { session: 'kept' | 'damaged' | 'deleted'; left: string[] }[] = []
    try {
      for (;;) {
        rmSync(dataDir, { recursive: true })
        cpSync(template, dataDir, { recursive: true })
        const { deletions } = startApplication('killed')
        // The number of outcomes so far is the point at which to kill, so each round gets one step
        // further. A falsy answer ends the loop.
        if (!(await killAfter(outcomes.length, dataDir, () => deletions.deleteSession('alpha')))) break

        const next = startApplication('next')
        await next.deletions.recoverPendingSessionDeletions()
        // Read before the deletion below adds steps of its own. A session that still has its
        // record must not have been cleaned up at all: one recorded step already makes it
        // "damaged".
        const rest = next.steps.length > 0 ? 'damaged' : 'kept'
        const session = next.store.get('alpha') ? rest : 'deleted'
        await next.deletions.deleteSession('alpha')
        outcomes.push({ session, left: filesOf('alpha') })
      }
    } finally {
      rmSync(template, { recursive: true })
    }
    // The first round after which the session is gone marks the commit. If there is none, this is
    // -1 and the next check fails.
    const committed = outcomes.findIndex(({ session }) => session === 'deleted')
    // These lower bounds make sure that kills really fell on both sides of the commit. Without
    // them, the comparison below could pass with hardly any rounds.
    expect(committed).toBeGreaterThan(5)
    expect(outcomes.length - committed).toBeGreaterThan(20)
    const left = [marker('alpha')]
    expect(outcomes).toEqual([
      ...outcomes.slice(0, committed).map(() => ({ session: 'kept', left })),
      ...outcomes.slice(committed).map(() => ({ session: 'deleted', left })),
    ])
  })

  // The columns are the step that fails, the resources reported, and whether the session's folder
  // stays. The first three fail while producers are being ended, so the cleanup returns before it
  // removes files. "turns" fails after the folder has gone.
  test.each([
    ['surfaces', ['surfaces'], true],
    ['stop', ['engine'], true],
    ['delete', ['engine'], true],
    ['turns', ['turns'], false],
  ])('reports when "%s" fails, and tries again at the next start', async (name, failures, keepsFiles) => {
    const { create, deletions, broken, store } = startApplication()
    create('alpha')
    broken.add(name)
    const report = await deletions.deleteSession('alpha')
    expect(report.failures.map(({ resource }) => resource)).toEqual(failures)
    expect(store.get('alpha')).toBeNull()
    expect(existsSync(join(dataDir, 'sessions', 'alpha'))).toBe(keepsFiles)
    // The step is still broken, so the retry fails alike. It can run in the same process because a
    // cleanup with failures gives its claim back in the journal.
    await expect(deletions.recoverPendingSessionDeletions()).rejects.toThrow(
      `Pending session deletion recovery failed: alpha: ${failures.join(',')}`,
    )

    await startApplication('next').deletions.recoverPendingSessionDeletions()
    expect(filesOf('alpha')).toEqual([marker('alpha')])
  })

  test('from before the surface registry needs nothing else', async () => {
    const { store, surfaces, deletions } = startApplication()
    // Skips registerSession. The registry learns of the session from the ids passed to initialize.
    store.add(newRecord('alpha'))
    void surfaces.initialize(['alpha'])
    expect((await deletions.deleteSession('alpha')).failures).toEqual([])
    expect(filesOf('alpha')).toEqual([marker('alpha')])
  })

  test('waits for what is being written, and refuses to begin anything new', async () => {
    const { create, deletions, steps, access } = startApplication()
    create('alpha')
    const upload = Promise.withResolvers<void>()
    const writing = access.write('alpha', () => upload.promise)
    const deleting = deletions.deleteSession('alpha')
    await expect(access.read('alpha', () => {})).rejects.toThrow('already in progress')
    await expect(deletions.deleteSession('alpha')).rejects.toThrow('already in progress')
    // The deletion already turns others away, yet it has not taken a step while the upload is
    // unfinished.
    expect(steps).toEqual([])
    upload.resolve()
    await writing
    expect((await deleting).failures).toEqual([])
    await expect(access.write('alpha', () => {})).rejects.toThrow('Unknown session')
  })

  test('that was killed before it began, and that no start could cancel, locks nobody out', async () => {
    const { create, access, deletions } = startApplication()
    create('alpha')
    const target = { sessionId: 'alpha', role: 'agent', projectPath: '/', workspaceRoot: '/', removeWorktree: false }
    writeSessionDeletionJournal(dataDir, { version: 1, phase: 'intent', target })
    // No recovery has run here, and the record still exists, so this write has to get past the
    // intent journal and clear it away.
    expect(await access.write('alpha', () => 'written')).toBe('written')
    expect(filesOf('alpha')).not.toContain(join('session-deletions', 'alpha.json'))
    expect((await deletions.deleteSession('alpha')).failures).toEqual([])
  })

  test('that an older version has begun is finished, and leaves the copy that was to stay', async () => {
    const removed: (readonly string[])[] = []
    const copies: SessionModule = {
      removal: {
        name: 'worktree',
        // The "none" makes it visible that no path was passed on, which is how a copy that is to
        // stay reaches the module.
        listTargets: ({ id, worktreePath = 'none' }) => [id, worktreePath],
        remove: (targets) => void removed.push(targets),
      },
    }
    const { create, store, deletions } = startApplication('first', [copies])
    const target = { role: 'chat', projectPath: '/p', workspaceRoot: '/w', worktreePath: '/w' }
    for (const [sessionId, removeWorktree] of [
      ['alpha', true],
      ['beta', false],
      ['gamma', false],
    ] as const) {
      create(sessionId)
      // Takes away the record but leaves the files, as after a commit whose cleanup never ran.
      store.remove(sessionId)
      const left = { ...target, sessionId, removeWorktree }
      // Only the journal of its project tells of the last one.
      if (sessionId === 'gamma') await deletions.deleteSession(sessionId, false, left)
      else writeSessionDeletionJournal(dataDir, { version: 1, phase: 'committed', target: left })
    }
    await deletions.recoverPendingSessionDeletions()
    // gamma comes first because its call to deleteSession finishes it at once, before the
    // recovery. Only alpha was to lose its copy, so it alone passes on "/w".
    expect(removed).toEqual([
      ['gamma', 'none'],
      ['alpha', '/w'],
      ['beta', 'none'],
    ])
    for (const sessionId of ['alpha', 'beta', 'gamma']) expect(filesOf(sessionId)).toEqual([marker(sessionId)])
  })

  test('never begins from a journal that another kind of session has left', async () => {
    const { deletions } = startApplication()
    const target = {
      sessionId: 'board',
      role: 'flowboard',
      projectPath: '/',
      workspaceRoot: '/',
      removeWorktree: false,
    }
    // Deletions note a board's role as "chat", so a journal with this role cannot be one of
    // theirs.
    writeSessionDeletionJournal(dataDir, { version: 1, phase: 'committed', target })
    await expect(deletions.recoverPendingSessionDeletions()).rejects.toThrow(
      'Session deletion journal has an invalid shape',
    )
    // Meets the same journal but resolves: at start-up the failure is logged, so that it cannot
    // keep the application from starting.
    await deletions.recoverDeletionJournalsOnStartup()
    expect(errors).toEqual(['failed to recover pending session deletions'])
  })
})
