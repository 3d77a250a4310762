/*
 * Runs the registry against real marker files in a temporary folder, while the processes are only
 * simulated. Several registries in one test act as several application processes that share the
 * folder, and a process "crashes" when its id is taken out of `alive`. Terminals are entries of a
 * map from process id to identity. The tests check both the refusals and what the files hold
 * afterwards.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { projectPreviewPartitionName } from './projectPreviews.ts'
import { SessionSurfaceRegistry, type SessionSurfaceRegistryOptions } from './sessionSurfaceRegistry.ts'

let dataDir: string
/** The application's processes that run. */
let alive: Set<number>
/** The runs of the terminals' processes. */
let children: Map<number, string>
/**
 * The process ids handed to `terminateProcess`, in the order of the calls.
 */
let terminated: number[]
beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'session-surfaces-'))
  alive = new Set()
  children = new Map()
  terminated = []
})
afterEach(() => rmSync(dataDir, { recursive: true }))

/**
 * Starting a process also marks it as living. Owner identity and token follow from the id, so two
 * calls with the same id would give the same owner. `options` come last and can replace any
 * default.
 */
function startProcess(pid: number, options: Partial<SessionSurfaceRegistryOptions> = {}): SessionSurfaceRegistry {
  alive.add(pid)
  return new SessionSurfaceRegistry({
    dataDir,
    log: console,
    owner: { pid, processIdentity: `run ${pid}`, token: `token ${pid}` },
    // Looks at the id only. The registry object of a "dead" process can still be called, which
    // some tests use.
    ownerIsAlive: (owner) => alive.has(owner.pid),
    processIdentityForPid: (child) => children.get(child),
    terminateProcess(child) {
      terminated.push(child)
      // The child goes a little later than the call returns, so the cleanup has to wait and look
      // again.
      setTimeout(() => children.delete(child), 5)
    },
    ...options,
  })
}

async function startDesktop(pid = 1): Promise<SessionSurfaceRegistry> {
  const desktop = startProcess(pid)
  await desktop.initialize([])
  desktop.registerSession('s')
  return desktop
}

const markerPath = () => join(dataDir, 'session-surfaces', 'session-s.json')
const readMarker = () => JSON.parse(readFileSync(markerPath(), 'utf8'))

describe('The engine of a session', () => {
  test('runs in one live process only', async () => {
    // The second process does not call `initialize`: what the first has set up in the shared
    // folder has to do.
    const [first, second] = [await startDesktop(1), startProcess(2)]
    first.engines.claimEngine('s')
    first.engines.claimEngine('s')
    expect(() => second.engines.claimEngine('s')).toThrow('Session s engine is owned by live process 1.')
    // The operation must not even start, for `expect.unreachable` would throw.
    expect(second.engines.runIfEngineUnowned('s', () => expect.unreachable())).toBe(false)

    alive.delete(1)
    let runs = 0
    // This removes the dead owner from the marker but makes nobody the new one, so the claim below
    // is still needed.
    expect(second.engines.runIfEngineUnowned('s', () => runs++)).toBe(true)
    expect(runs).toBe(1)
    second.engines.claimEngine('s')
    // Releasing compares tokens and does not ask who is alive: the token now is that of process 2.
    expect(() => first.engines.releaseEngine('s')).toThrow('not owned by this process')
    second.engines.releaseEngine('s')
    first.engines.claimEngine('s')
  })

  test('cannot be started while it is cleaned up, nor after the deletion', async () => {
    const [first, second] = [await startDesktop(1), startProcess(2)]
    first.engines.claimEngine('s')
    await first.engines.cleanupEngine(
      's',
      async (confirmStopped) => {
        expect(() => second.engines.claimEngine('s')).toThrow('engine cleanup is already in progress')
        confirmStopped()
        // After the confirmation the marker names no owner any more. The claim on the cleanup
        // alone now keeps the others out.
        expect(() => second.engines.claimEngine('s')).toThrow('engine cleanup is already in progress')
      },
      { finalizeDeletion: true },
    )
    expect(() => second.engines.claimEngine('s')).toThrow('was deleted')
    expect(() => second.registerSession('s')).toThrow('was deleted')
    // For a deleted session the step is not called at all, and finalizing it once more is no
    // error.
    await second.engines.cleanupEngine('s', () => expect.unreachable())
    second.finalizeSessionDeletion('s')
  })

  // The last column tells whether the marker still names an owner after the failure. A confirmed
  // stop is recorded at once and is not undone by an error that follows.
  test.each([
    ['before the engine has stopped', async () => Promise.reject(new Error('busy')), 'busy', true],
    [
      'after the engine has stopped',
      async (confirmStopped: () => void) => {
        confirmStopped()
        throw new Error('busy')
      },
      'busy',
      false,
    ],
    ['without a word about the engine', async () => {}, 'without confirming that the engine stopped', true],
  ])('whose cleanup ends %s is not taken for deleted', async (_, step, message, isStillOwned) => {
    const registry = await startDesktop()
    registry.engines.claimEngine('s')
    await expect(registry.engines.cleanupEngine('s', step, { finalizeDeletion: true })).rejects.toThrow(message)
    expect(readMarker()).toMatchObject({ deleted: false })
    // JSON leaves out undefined fields, so a missing key means that there is no owner.
    expect('engineOwner' in readMarker()).toBe(isStillOwned)
    // Succeeds only because the failed cleanup has taken back its claim.
    registry.engines.claimEngine('s')
  })
})

describe('Terminals', () => {
  test('of a dead process are ended, but never a process that has got the same id since', async () => {
    const first = await startDesktop(1)
    for (const pid of [100, 200]) {
      children.set(pid, 'terminal')
      first.ptys.registerPtyStart('s', `pty ${pid}`)
      first.ptys.activatePty('s', `pty ${pid}`, pid)
    }
    const second = startProcess(2)
    await expect(second.ptys.cleanupPtys('s')).rejects.toThrow('live process 1')
    expect(() => second.finalizeSessionDeletion('s')).toThrow('still has active surfaces')

    alive.delete(1)
    // Process id 200 now has another identity than the one recorded, so only 100 may be ended.
    children.set(200, 'somebody else')
    await second.ptys.cleanupPtys('s')
    expect(terminated).toEqual([100])
    expect(readMarker()).toMatchObject({ ptys: [], ptyCertified: true })
  })

  test('that may run or survive keep the session from being deleted', async () => {
    const first = await startDesktop(1)
    first.ptys.registerPtyStart('s', 'unconfirmed')
    alive.delete(1)
    // Its `terminateProcess` does nothing and its timeout is 0, so a running child fails the
    // cleanup without any wait.
    const second = startProcess(2, { terminateProcess() {}, terminationTimeoutMs: 0 })
    // The terminal was registered but not activated, so there is no process id by which to end it.
    await expect(second.ptys.cleanupPtys('s')).rejects.toThrow('incomplete ownership')

    children.set(100, 'stubborn')
    first.ptys.activatePty('s', 'unconfirmed', 100)
    await expect(second.ptys.cleanupPtys('s')).rejects.toThrow('PTY process 100 survived termination.')
    // The entry has to outlast the failure, or the session could be deleted while the process
    // still runs.
    expect(readMarker().ptys).toHaveLength(1)
    first.ptys.releasePty('s', 'unconfirmed')
    await second.ptys.cleanupPtys('s')
  })
})

describe('What browsers have stored', () => {
  test('is cleared by a desktop before the session can go, and nothing is added meanwhile', async () => {
    const [desktop, other] = [await startDesktop(1), startProcess(2)]
    const headless = startProcess(3, { hostKind: 'headless' })
    // Succeeds without a way to clear, for the session is certified and no browser is registered
    // yet.
    await headless.browsers.cleanupBrowsers('s')
    other.browsers.registerBrowser('s', ['b', 'a'])
    other.browsers.registerBrowser('s', ['b', 'c'])
    // The partitions belong to process 2, so a host that cannot clear them has to refuse.
    await expect(headless.browsers.cleanupBrowsers('s')).rejects.toThrow('needs desktop browser cleanup')

    // A failed clearing must forget nothing: the next one still gets all three partitions.
    await expect(desktop.browsers.cleanupBrowsers('s', () => expect.unreachable('busy'))).rejects.toThrow('busy')
    const cleared: string[] = []
    await desktop.browsers.cleanupBrowsers('s', (partition) => {
      cleared.push(partition)
      expect(() => other.browsers.registerBrowser('s', ['d'])).toThrow('browser cleanup is already in progress')
    })
    // The two registrations of one process are merged without duplicates and sorted: b, a and then
    // b, c give a, b, c.
    expect(cleared).toEqual(['a', 'b', 'c'])
    desktop.finalizeSessionDeletion('s')
  })

  test('for the preview of a project stays a duty after its last use', async () => {
    const desktop = await startDesktop()
    const partition = projectPreviewPartitionName('p')
    const cleared: string[] = []
    const clear = (name: string) => void cleared.push(name)
    expect(() => desktop.previews.registerProjectPreview('p', 's', 'another')).toThrow('canonical partition')
    desktop.previews.registerProjectPreview('p', 's', partition)
    // Here a use by the cleaning process itself is an obstacle too, as long as it is not released.
    await expect(desktop.previews.cleanupProjectPreview('p', clear)).rejects.toThrow('still used by session s')
    desktop.previews.releaseProjectPreview('p', 's')
    await expect(desktop.previews.cleanupProjectPreview('p')).rejects.toThrow('needs desktop preview cleanup')
    await desktop.previews.cleanupProjectPreview('p', clear)
    // The duty is fulfilled by now, so no `clearPartition` is needed.
    await desktop.previews.cleanupProjectPreview('p')
    expect(cleared).toEqual([partition])
  })
})

test('A session from before the registry is usable at once, and can go only after a desktop has cleaned it', async () => {
  const desktop = startProcess(1)
  // Not awaited yet, so that the next calls meet the session while its adoption is still under
  // way.
  const adopted = desktop.initialize(['old', 's'])
  expect(() => desktop.registerSession('s')).toThrow('still requires legacy surface certification')
  // Claiming certifies the engine, and releasing leaves that in place. Only terminals and browsers
  // still need a cleanup before the deletion.
  desktop.engines.claimEngine('s')
  desktop.engines.releaseEngine('s')
  await adopted

  const headless = startProcess(2, { hostKind: 'headless' })
  await headless.initialize(['unknown'])
  await expect(headless.ptys.cleanupPtys('s')).rejects.toThrow('needs desktop PTY cleanup')
  // A headless host cannot vouch for a session without a marker, although the id was passed to
  // `initialize`.
  await expect(headless.ptys.cleanupPtys('unknown')).rejects.toThrow('Session unknown has no surface registration.')
  expect(() => desktop.finalizeSessionDeletion('s')).toThrow('is not certified')

  const cleared: string[] = []
  await desktop.ptys.cleanupPtys('s')
  await desktop.browsers.cleanupBrowsers('s', (partition) => void cleared.push(partition))
  // No browser is registered, so the only partition comes from the missing certification, which
  // adds the one named after the session.
  expect(cleared).toEqual(['persist:browser-s'])
  // The desktop has certified the browsers and emptied their list, so now the headless host
  // succeeds as well.
  await headless.browsers.cleanupBrowsers('s')
  headless.finalizeSessionDeletion('s')
})

test('A damaged or foreign marker, or none, blocks the session instead of counting as empty', async () => {
  const registry = startProcess(1)
  expect(() => registry.registerSession('s')).toThrow('has not been initialized')
  await registry.initialize([])
  expect(() => registry.engines.claimEngine('s')).toThrow('Session s has no surface registration.')
  registry.registerSession('s')
  // Changes only the session id within the file. The marker stays well formed but is that of
  // another session.
  writeFileSync(markerPath(), readFileSync(markerPath(), 'utf8').replace('"s"', '"t"'))
  expect(() => registry.engines.claimEngine('s')).toThrow(`marker has an invalid shape: ${markerPath()}`)
  writeFileSync(markerPath(), '{')
  await expect(registry.ptys.cleanupPtys('s')).rejects.toThrow(`Session surface marker is corrupt: ${markerPath()}`)
  // The refusal must leave the damaged file as it was.
  expect(readFileSync(markerPath(), 'utf8')).toBe('{')
})

// Three kinds of damage: text that is no JSON, JSON that is no object, and an object without the
// required fields.
test.each(['{"half', 'null', '{}'])(
  'What is damaged is kept aside at the next start, and its session goes on: %s',
  async (text) => {
    await startDesktop()
    const contractPath = join(dataDir, 'session-surfaces', 'contract.json')
    for (const path of [contractPath, markerPath()]) writeFileSync(path, text)
    const restarted = startProcess(2)
    await restarted.initialize(['s'])
    restarted.engines.claimEngine('s')
    expect(readMarker()).toMatchObject({ registration: 'legacy', engineOwner: { pid: 2 } })
    // The damaged text is kept unchanged beside the new file, for the contract as well as for the
    // marker.
    for (const path of [contractPath, markerPath()]) expect(readFileSync(`${path}.corrupt-0`, 'utf8')).toBe(text)
  },
)
