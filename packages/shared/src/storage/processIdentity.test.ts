/*
 * Checks process identities against real processes: the test runner itself, and children that are
 * spawned and killed on the way. The first tests use the platform they run on, the Linux ones add
 * odd command names and unreaped children. The last group makes `process.platform` claim another
 * system, which works because the checks look it up on every call, and puts it back after each
 * test.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { copyFileSync, existsSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, describe, expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import {
  getProcessStartIdentity,
  getProcessStartTimeMs,
  isLegacyProcessOwnerAlive,
  isProcessOwnerAlive,
} from './processIdentity.ts'

const pid = process.pid

function pretend(platform: string): void {
  Object.defineProperty(process, 'platform', { value: platform })
}

test('an owner is alive only as the run that was recorded', async () => {
  const processIdentity = getProcessStartIdentity(pid)
  expect(isProcessOwnerAlive({ pid })).toBe(true)
  expect(isProcessOwnerAlive({ pid, processIdentity })).toBe(true)
  // The runner did not start at tick 1, so this record names another run with the same process id.
  expect(isProcessOwnerAlive({ pid, processIdentity: 'linux:1' })).toBe(false)
  expect(isLegacyProcessOwnerAlive({ pid, at: Date.now() })).toBe(true)
  // Even with the tolerance of two seconds, a record from 1970 is older than the runner, which
  // must then have taken over the id.
  expect(isLegacyProcessOwnerAlive({ pid, at: 0 })).toBe(false)
  // These numbers would signal whole groups of processes.
  expect([0, -1, 1.5, NaN].filter((group) => isProcessOwnerAlive({ pid: group }))).toEqual([])

  const child = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'])
  const owner = { pid: child.pid!, processIdentity: getProcessStartIdentity(child.pid!) }
  expect(owner.processIdentity).not.toBe(processIdentity)
  expect(isProcessOwnerAlive(owner)).toBe(true)
  child.kill('SIGKILL')
  // Sending the signal does not end the child at once. By the time of "exit" Node.js has collected
  // its result, so the id is free.
  await once(child, 'exit')
  expect(isProcessOwnerAlive(owner)).toBe(false)
  expect(isLegacyProcessOwnerAlive({ pid: owner.pid, at: Date.now() })).toBe(false)
  expect(getProcessStartIdentity(owner.pid)).toBeUndefined()
  expect(getProcessStartTimeMs(owner.pid)).toBeUndefined()
})

test('the start time is that of the process', () => {
  const startedAt = Date.now() - process.uptime() * 1000
  expect(Math.abs(getProcessStartTimeMs(pid)! - startedAt)).toBeLessThan(30_000)
})

describe.runIf(process.platform === 'linux')('on Linux', () => {
  test('the command name may hold blanks and parentheses', async () => {
    const folder = useFolder()
    // Linux puts the name in parentheses, so the line reads `123 (a) S 1 (b) S …`. Reading on from
    // the first ")" would take "S 1" out of the name for fields and shift the start time.
    const program = join(folder, 'a) S 1 (b')
    copyFileSync('/bin/sleep', program)
    const before = Date.now()
    const child = spawn(program, ['60'])
    try {
      await once(child, 'spawn')
      const startedAt = getProcessStartTimeMs(child.pid!)
      expect(startedAt).toBeGreaterThan(before - 2_000)
      expect(startedAt).toBeLessThan(Date.now() + 2_000)
    } finally {
      child.kill('SIGKILL')
    }
  })

  test('a killed process that nobody has waited for owns nothing', async () => {
    // The shell becomes a program that never asks for the result of its child.
    const parent = spawn('/bin/sh', ['-c', 'sleep 60 & echo $!; exec sleep 60'])
    // The first output is the id of the background `sleep`, which the shell prints before it is
    // replaced.
    const [line] = await once(parent.stdout, 'data')
    const childPid = Number(line)
    expect(isProcessOwnerAlive({ pid: childPid })).toBe(true)
    process.kill(childPid, 'SIGKILL')
    // The dead child still answers signal 0, because its parent never collects it. Only the state
    // in `/proc` shows that it has ended, and that may take a moment.
    await expect.poll(() => isProcessOwnerAlive({ pid: childPid })).toBe(false)
    parent.kill('SIGKILL')
  })
})

describe('on other platforms', () => {
  const { platform } = process
  const { TZ } = process.env

  afterEach(() => {
    pretend(platform)
    // Assigning undefined would store the text "undefined" as the time zone.
    if (TZ === undefined) delete process.env['TZ']
    else process.env['TZ'] = TZ
  })

  test.runIf(existsSync('/bin/ps'))('the time zone of whoever asks changes neither identity nor start time', () => {
    pretend('darwin')
    const answers = ['Asia/Tokyo', 'America/Lima'].map((zone) => {
      process.env['TZ'] = zone
      return { identity: getProcessStartIdentity(pid), startedAt: getProcessStartTimeMs(pid) }
    })
    expect(answers[0]!.identity).toMatch(/^darwin:\w{3} \w{3} .*\d{4}$/)
    expect(answers[1]).toEqual(answers[0])
    expect(Math.abs(answers[0]!.startedAt! - (Date.now() - process.uptime() * 1000))).toBeLessThan(30_000)
  })

  test('where nothing names a run, a live process id is enough', () => {
    // There is no probe for this platform, so the start stays unknown, and unknown counts as
    // alive.
    pretend('sunos')
    expect(getProcessStartIdentity(pid)).toBeUndefined()
    expect(isProcessOwnerAlive({ pid, processIdentity: 'sunos:1' })).toBe(true)
    expect(isLegacyProcessOwnerAlive({ pid, at: 0 })).toBe(true)
  })
})
