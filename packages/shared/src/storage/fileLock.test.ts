/*
 * Tests the file lock against real files and real processes. Child processes run small programs
 * passed as text, and `leaveLock` plants on disk what another process would have left there, which
 * `readLock` reads back in the same shape. The functions of `node:fs` keep working but are spied
 * on, so that a test can slip a rival's step between two calls. `folder`, `file` and `lock` are
 * set anew before each test, and the helpers read them when they are called. A folder without lock
 * entries at the end shows that a lock was given back completely.
 */
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import {
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { join, relative } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { LOCK_STALE_MS, withFileLock, withFileLockSync } from './fileLock.ts'
import { getCurrentProcessIdentity } from './processIdentity.ts'

// The real functions, between whose calls a test can let another process act.
vi.mock(import('node:fs'), { spy: true })

let folder: string
let file: string
let lock: string

beforeEach(() => {
  folder = useFolder()
  file = join(folder, 'config.json')
  lock = `${file}.lock`
})

// A one-time implementation that a test did not use up would otherwise act in the next test.
afterEach(() => vi.resetAllMocks())

/**
 * `spawnSync` returns after the child has ended, so this id belongs to no running process, while
 * the parent's id below belongs to one that is still there.
 */
const deadPid = spawnSync(process.execPath, ['--version']).pid
const livePid = process.ppid
const ownRun = { pid: process.pid, processIdentity: getCurrentProcessIdentity() }

/**
 * The owner's fields are spread last, so a case can replace the defaults, as `at: 0` does for a
 * very old record. The token matches no acquisition made here.
 */
function ownedBy(owner: object): string {
  return JSON.stringify({ at: Date.now() - 5_000, token: 'another acquisition', ...owner })
}

/** Puts a lock there as another process would have left it: a directory with these files, or the file of an older build. */
function leaveLock(content: Record<string, string> | string, path = lock): void {
  if (typeof content === 'string') {
    writeFileSync(path, content)
    return
  }
  // Fails if a lock is still there, so one case cannot quietly build on the remains of another. An
  // empty object gives an empty directory.
  mkdirSync(path)
  for (const [name, text] of Object.entries(content)) writeFileSync(join(path, name), text)
}

function readLock(): unknown {
  if (!statSync(lock).isDirectory()) return readFileSync(lock, 'utf8')
  return Object.fromEntries(readdirSync(lock).map((name) => [name, readFileSync(join(lock, name), 'utf8')]))
}

/**
 * Quoted as JSON, so that it can be pasted into program text as a string literal.
 */
const modulePath = JSON.stringify(new URL('fileLock.ts', import.meta.url).href)

/** Runs a program in a process of its own and answers the signal that ended it. */
async function runProcess(program: string): Promise<NodeJS.Signals | null> {
  // The default import is the object whose functions a program can replace;
  // `syncBuiltinESMExports` then carries the replacements over to modules that import them by
  // name.
  const start = `
    import fs from 'node:fs'
    import { syncBuiltinESMExports } from 'node:module'
    const { withFileLock } = await import(${modulePath})
  `
  const child = spawn(process.execPath, ['--input-type=module', '-e', start + program], { stdio: 'inherit' })
  const [code, signal] = (await once(child, 'exit')) as [number | null, NodeJS.Signals | null]
  // A killed process has the code null and passes here, so that the caller can check the signal.
  // Only a program that failed by itself throws.
  if (code) throw new Error(`The process ended with code ${code}.`)
  return signal
}

/** Adds to the count in the file, one locked step after the other, and may then be killed inside the next one. */
function count(times: number, isKilledInNext = false): Promise<NodeJS.Signals | null> {
  // The kill comes after the reading and before the writing, so the interrupted step adds nothing.
  // The `await null` between them gives up the turn, so the section really spans an asynchronous
  // gap.
  return runProcess(`
    const file = ${JSON.stringify(file)}
    const increment = (isKilled) =>
      withFileLock(file, async () => {
        const { count } = JSON.parse(fs.readFileSync(file, 'utf8'))
        await null
        if (isKilled) process.kill(process.pid, 'SIGKILL')
        fs.writeFileSync(file, JSON.stringify({ count: count + 1 }))
      }, { timeoutMs: 60_000 })
    for (let i = 0; i < ${times}; i++) await increment(false)
    if (${isKilledInNext}) await increment(true)`)
}

describe('between processes', () => {
  // Both rows add 200 on the other side. In the second, 80 steps are written, the 81st dies
  // unwritten while it holds the lock, and a new process adds 120. With the 200 of the first
  // process that makes 400; a smaller number means that two sections read the same count.
  test.each([
    ['that both live', () => count(200)],
    ['one of which is killed inside the lock and started again', () => count(80, true).then(() => count(120))],
  ])('no change is lost by two processes %s', async (_, other) => {
    writeFileSync(file, '{"count":0}')
    await Promise.all([count(200), other()])
    expect(readFileSync(file, 'utf8')).toBe('{"count":400}')
    expect(readdirSync(folder)).toEqual(['config.json'])
  })

  test('a process killed at any step of clearing, taking and giving back a lock blocks nobody', async () => {
    const runUntilStep = async (step: number) => {
      const path = join(folder, `${step}`)
      leaveLock({ 'owner.json': ownedBy({ pid: deadPid }) }, `${path}.lock`)
      // The six functions share one countdown, and the process dies before the call at which it
      // reaches zero. With step 2, two calls go through and the third never happens. The planted
      // lock of a dead process makes the program clear first, then take, then give back.
      const signal = await runProcess(`
        let left = ${step}
        for (const name of ['mkdirSync', 'openSync', 'writeSync', 'linkSync', 'unlinkSync', 'rmdirSync']) {
          const original = fs[name]
          fs[name] = (...args) => {
            if (left-- === 0) process.kill(process.pid, 'SIGKILL')
            return original(...args)
          }
        }
        syncBuiltinESMExports()
        await withFileLock(${JSON.stringify(path)}, () => {})`)
      const owner = join(`${path}.lock`, 'owner.json')
      // As if it had happened a while ago, for an owner might still be writing its record.
      if (existsSync(owner)) utimesSync(owner, 0, 0)
      // The survivor is this process: it must get past whatever the killed one left, and clean it
      // up.
      await withFileLock(path, () => {}, { timeoutMs: 30_000 })
      return signal
    }
    // The whole course makes ten of the counted calls, so steps 0 to 9 end in a kill and step 10
    // runs to its end with no signal. A change in the number of those calls changes the expected
    // list. Each step has its own path, so the runs can go side by side.
    const signals = await Promise.all(Array.from({ length: 11 }, (_, step) => runUntilStep(step)))
    expect(signals).toEqual([...Array.from({ length: 10 }, () => 'SIGKILL'), null])
    expect(readdirSync(folder)).toEqual([])
  })

  test.each<[string, () => void]>([
    [
      'a new owner gives way to a process that is clearing the lock away',
      () =>
        vi.mocked(writeSync).mockImplementationOnce((fd, record) => {
          // The rival's claim appears after the lock directory was made and before its record is
          // written. The call below reaches the real function, because the replacement served only
          // once.
          writeFileSync(join(lock, `.owner-claim-${livePid}-1`), '')
          return writeSync(fd, record as unknown as Buffer)
        }),
    ],
    [
      'a process that clears a lock away spares an owner that was there first',
      () => {
        leaveLock({ 'owner.json': ownedBy({ pid: deadPid }) })
        vi.mocked(linkSync).mockImplementationOnce((owner, claim) => {
          // The record changes hands after it was judged to be a dead process's and before the
          // claim is linked, so the claim must be checked against the new contents.
          writeFileSync(owner, ownedBy({ pid: livePid }))
          linkSync(owner, claim)
        })
      },
    ],
  ])('%s', async (_, meet) => {
    meet()
    await expect(withFileLock(file, () => {}, { timeoutMs: 20 })).rejects.toThrow('Timed out after 20ms')
    // One of the two entries has to go: the new owner's record in the first case, the claim in the
    // second. Two would mean that this process left its own behind.
    expect(readdirSync(lock)).toHaveLength(1)
  })
})

describe('a lock that is already there', () => {
  // The file name carries the process under test, while the contents always name the dead one. As
  // a claim with a live id is respected further down, it is the name that decides.
  const claimOf = (process: number | string) => ({ [`.owner-claim-${process}-0123`]: ownedBy({ pid: deadPid }) })
  // A record cut off in the middle of writing. Its age alone decides: past `LOCK_STALE_MS` it is a
  // leftover, and fresh it belongs to somebody still at work.
  const withoutRecord = { 'owner.json': '{"pid":' }

  // The optional number is the age in milliseconds to give to the record file. Rows without it are
  // taken over although their files are new, because what they hold already shows that nobody is
  // behind them.
  test.each<[string, Parameters<typeof leaveLock>[0], number?]>([
    ['an ended process', { 'owner.json': ownedBy({ pid: deadPid }) }],
    ['a process whose id another one has now', { 'owner.json': ownedBy({ pid: livePid, processIdentity: 'linux:1' }) }],
    ['an earlier section of this process', { 'owner.json': ownedBy(ownRun) }],
    ['a process that ended before it wrote its record', withoutRecord, LOCK_STALE_MS + 1_000],
    ['a process that ended before it made the record', {}],
    [
      'a process that ended while it cleared the lock away',
      { ...claimOf(deadPid), 'owner.json': ownedBy({ pid: deadPid }) },
    ],
    ['a process that ended when it had nearly cleared the lock away', claimOf(deadPid)],
    ['a process that was clearing it away and whose id another one has now', claimOf(`${livePid}-i0123`)],
    ['an ended process of an older build', JSON.stringify({ pid: deadPid, at: 0 })],
    ['an older build whose process id this process has now', JSON.stringify({ pid: process.pid, at: 0 })],
  ])('is taken over from %s', async (_, left, age) => {
    for (const take of [withFileLock, withFileLockSync]) {
      leaveLock(left)
      if (age) utimesSync(join(lock, 'owner.json'), new Date(), new Date(Date.now() - age))
      // The key is passed as an array because a plain string would be read as the path `owner`,
      // then `json`.
      await take(file, () => expect(readLock()).toHaveProperty(['owner.json']), { timeoutMs: 30_000 })
      expect(readdirSync(folder)).toEqual([])
    }
  })

  // The third column is a part of the expected message. The bracket after the first process id
  // makes sure that the whole number is compared and not just its beginning.
  test.each([
    ['a live process, however old', { 'owner.json': ownedBy({ pid: livePid, at: 0 }) }, `process ${livePid} (`],
    ['somebody who is still writing the record', withoutRecord, 'an unknown process'],
    ['somebody who is clearing it away', claimOf(livePid), 'an unknown process'],
    ['nobody knows whom', claimOf('x'), 'an unknown process'],
    [
      'a live process of an older build',
      JSON.stringify({ pid: livePid, at: Date.now() }),
      `legacy LoomDesk process ${livePid}`,
    ],
    ['an older build that does not say who it is', 'not-json', 'legacy LoomDesk process'],
  ])('is left to %s', async (_, left, holder) => {
    leaveLock(left)
    // However long the attempts take here, no time passes for the record.
    vi.setSystemTime(Date.now())
    // Only `Date` stands still. The timeout is measured with `performance.now()` and real timers,
    // so the attempts still come to an end.
    onTestFinished(() => void vi.useRealTimers())
    // Equal contents would not reveal a lock that was removed and made again; the inode number
    // helps to tell.
    const before = lstatSync(lock).ino
    const section = vi.fn<() => void>()
    const expected = expect.stringContaining(holder)
    await expect(withFileLock(file, section, { timeoutMs: 20 })).rejects.toMatchObject({ message: expected })
    expect(() => withFileLockSync(file, section, { timeoutMs: 20 })).toThrow(
      expect.objectContaining({ message: expected }),
    )
    expect(section).not.toHaveBeenCalled()
    expect(readLock()).toEqual(left)
    expect(lstatSync(lock).ino).toBe(before)
  })
})

describe('within a process', () => {
  test('a section that takes its own lock again is refused at once', async () => {
    const refusal = `Reentrant file lock on ${file}. Take the lock once at the outermost operation.`
    const again = () => {
      expect(() => withFileLockSync(file, () => {})).toThrow(refusal)
      return expect(withFileLock(file, () => {})).rejects.toThrow(refusal)
    }
    await withFileLock(file, async () => {
      await again()
      await sleep(1)
      // Inside a second lock the outer section still counts as running, so its path stays refused.
      await withFileLock(join(folder, 'other.json'), again)
      // The path is resolved before it is compared, so another spelling does not get round the
      // check.
      await expect(withFileLock(relative('.', file), () => {})).rejects.toThrow('Reentrant file lock')
    })
    let refused: Promise<void> | undefined
    // The asynchronous call is refused while the section is still running, though its promise is
    // awaited later. `void` keeps that promise from being returned, which a synchronous section
    // may not do.
    withFileLockSync(file, () => void (refused = again()))
    await refused
  })

  test('what a section leaves running may take the lock later', async () => {
    let later: Promise<string> | undefined
    await withFileLock(file, () => {
      // The work inherits the section's context, but after 5 ms that section is marked as no
      // longer running, so this is not taken for a reentrant call.
      later = sleep(5).then(() => withFileLock(file, () => 'done'))
    })
    await expect(later).resolves.toBe('done')
  })

  test('sections run in the order of the calls, whatever becomes of the earlier ones', async () => {
    const order: number[] = []
    const run = (number: number) =>
      withFileLock(file, async () => {
        // Earlier sections take longer, 5 ms for the first and 1 ms for the last, so running them
        // side by side would turn the order round.
        await sleep(5 - number)
        order.push(number)
        if (number === 1) throw new Error('broken')
      })
    const calls = [0, 1, 2, 3, 4].map(run)
    await calls[0]
    // The first section has ended, but the later ones are still queued, and blocking the thread
    // would keep them from ever finishing.
    expect(() => withFileLockSync(file, () => {})).toThrow(
      `Cannot synchronously acquire the file lock on ${file} while an asynchronous section is active in this process.`,
    )
    const outcomes = (await Promise.allSettled(calls)).map(({ status }) => status)
    expect(outcomes).toEqual(['fulfilled', 'rejected', 'fulfilled', 'fulfilled', 'fulfilled'])
    expect(order).toEqual([0, 1, 2, 3, 4])
    // The path is free as soon as the last call has its answer.
    expect(withFileLockSync(file, () => 'done')).toBe('done')
  })

  test('sections on two paths do not wait for each other', async () => {
    const met = Promise.withResolvers<void>()
    // This section ends only when the other one has run, so a shared queue would leave both
    // waiting.
    const waiting = withFileLock(file, () => met.promise)
    await withFileLock(join(folder, 'other.json'), () => met.resolve())
    await expect(waiting).resolves.toBeUndefined()
  })

  test('a file under another name is still locked', async () => {
    symlinkSync(folder, join(folder, 'link'))
    // Resolving a path does not follow links, so the queue in memory sees two different files.
    // Both names lead to the same lock directory, where the second call finds this very process as
    // the holder.
    await withFileLock(file, () =>
      expect(withFileLock(join(folder, 'link', 'config.json'), () => {}, { timeoutMs: 20 })).rejects.toThrow(
        `held by process ${process.pid} `,
      ),
    )
  })

  test('a worker thread, which does not know the locks of the others, gets none', async () => {
    const worker = new Worker(`import(${modulePath}).then(({ withFileLock }) => withFileLock('file', () => {}))`, {
      eval: true,
    })
    // Nobody in the worker handles the rejection, so it arrives here as the worker's error.
    const [error] = (await once(worker, 'error')) as [Error]
    expect(error.message).toBe('Cannot take the file lock on file in a worker thread.')
  })

  test('a section that goes on after a synchronous lock keeps it until it ends', async () => {
    const written = Promise.withResolvers<void>()
    expect(() => withFileLockSync(file, () => written.promise)).toThrow(
      `Synchronous file lock callback for ${file} returned a Promise.`,
    )
    // Queued behind the section that the error above did not end, since its promise is still
    // pending.
    const next = withFileLock(file, () => 'next')
    await sleep(5)
    expect(existsSync(lock)).toBe(true)
    expect(() => withFileLockSync(file, () => {})).toThrow('Cannot synchronously acquire')
    // A rejection ends the section just as success does. The lock's own handler takes it, so it
    // does not surface as unhandled.
    written.reject(new Error('broken'))
    await expect(next).resolves.toBe('next')
    expect(existsSync(lock)).toBe(false)
  })
})

test('a lock that stands in the place of the own one is not given back', async () => {
  const replacement = { 'owner.json': ownedBy({ pid: livePid }) }
  await withFileLock(file, () => {
    // From here on the name belongs to somebody else's directory, so giving back by name alone
    // would take away a live owner's lock.
    renameSync(lock, `${lock}.moved`)
    leaveLock(replacement)
  })
  expect(readLock()).toEqual(replacement)
})

test('a waiting section starts when the lock becomes free', async () => {
  leaveLock({ 'owner.json': ownedBy({ pid: livePid }) })
  const section = withFileLock(file, () => 'done')
  // Long enough for several failed attempts: the waits of 2, 4 and 8 ms put them at about 0, 2, 6
  // and 14 ms. The next one, near 30 ms, finds the lock gone.
  await sleep(20)
  rmSync(lock, { recursive: true })
  await expect(section).resolves.toBe('done')
})
