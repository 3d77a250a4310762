import { spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { withFileLock, withFileLockSync } from './index.ts'

let folder: string
let file: string
let lock: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'engine-lock-'))
  file = join(folder, 'settings.json')
  lock = `${file}.engine-lock`
})

afterEach(() => rmSync(folder, { recursive: true }))

function leaveLock(record: string, modifiedAt = Date.now()): void {
  mkdirSync(lock)
  const path = join(lock, 'owner-left.json')
  writeFileSync(path, record)
  utimesSync(path, modifiedAt / 1000, modifiedAt / 1000)
}

test('no change is lost between processes, even when one is killed inside its section', async () => {
  const program = `
    const { readFileSync, writeFileSync } = await import('node:fs')
    const { withFileLockSync } = await import(${JSON.stringify(import.meta.resolve('./index.ts'))})
    const [file, end] = process.argv.slice(1)
    for (let i = 1; i <= 25; i++) {
      withFileLockSync(file, () => {
        writeFileSync(file, String(Number(readFileSync(file)) + 1))
        if (i === 25 && end === 'killed') process.kill(process.pid, 'SIGKILL')
      })
    }`
  writeFileSync(file, '0')
  const run = async (end: string) => {
    const child = spawn(process.execPath, ['--input-type=module', '-e', program, file, end], { stdio: 'inherit' })
    return once(child, 'exit')
  }
  await Promise.all([run('finished'), run('finished'), run('killed').then(() => run('finished'))])
  expect(readFileSync(file, 'utf8')).toBe('100')
  expect(readdirSync(folder)).toEqual(['settings.json'])
})

test('a second section of this process is refused, and the lock goes when a section fails', async () => {
  const refused = `Reentrant file lock on "${file}"`
  const failing = withFileLock(file, async () => {
    expect(existsSync(lock)).toBe(true)
    expect(() => withFileLockSync(file, () => 0)).toThrow(`${refused}. The on-disk lock is not reentrant`)
    await expect(withFileLock(file, () => 0)).rejects.toThrow(refused)
    throw new Error('section failed')
  })
  await expect(failing).rejects.toThrow('section failed')
  expect(readdirSync(folder)).toEqual([])
  expect(withFileLockSync(file, () => 'again')).toBe('again')
})

describe('a lock found on the disk', () => {
  const minuteAgo = Date.now() - 60_000

  test.each([
    { name: 'of a process that is gone', record: JSON.stringify({ pid: 2 ** 30, at: Date.now() }) },
    { name: 'of an earlier process with our id', record: JSON.stringify({ pid: process.pid, at: Date.now() }) },
    { name: 'of a process whose id passed to a later one', record: JSON.stringify({ pid: process.ppid, at: 0 }) },
    { name: 'without a readable holder, since long', record: '', modifiedAt: minuteAgo },
  ])('$name is broken', ({ record, modifiedAt }) => {
    leaveLock(record, modifiedAt)
    expect(withFileLockSync(file, () => 'in', { timeoutMs: 200 })).toBe('in')
    expect(readdirSync(folder)).toEqual([])
  })

  test.each([
    { name: 'of a live process', record: { pid: process.ppid, at: Date.now() }, holder: `process ${process.ppid}` },
    { name: 'without a readable holder yet', record: null, holder: 'an unknown process' },
  ])('$name is respected', async ({ record, holder }) => {
    leaveLock(JSON.stringify(record))
    const message = `Timed out after 60ms waiting for the file lock on "${file}" — it is held by ${holder}`
    expect(() => withFileLockSync(file, expect.unreachable, { timeoutMs: 60 })).toThrow(`${message} (lock: ${lock}).`)
    await expect(withFileLock(file, expect.unreachable, { timeoutMs: 60 })).rejects.toThrow(`${message}.`)
    expect(readdirSync(lock)).toEqual(['owner-left.json'])
  })
})
