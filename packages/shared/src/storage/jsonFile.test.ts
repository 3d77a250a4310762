/*
 * Checks the atomic writer and the JSON reader on real files, with single `node:fs` calls replaced
 * where a test needs a failure or a race at an exact step. A test sets up the file, injects the
 * fault, then looks at both the error and what is left in the folder, since a leftover temporary
 * counts as a failure too. The first test needs no injected fault: it kills real child processes
 * in the middle of their writes.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  chmodSync,
  fstatSync,
  fsyncSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { isRecord } from '../json/index.ts'
import {
  AtomicWriteDurabilityError,
  type JsonCorruption,
  preserveCorruptFile,
  readJsonFile,
  writeFileAtomic,
  writeJsonAtomic,
} from './index.ts'

// The real functions, each of which a test can make fail.
vi.mock(import('node:fs'), { spy: true })

let folder: string
let file: string

beforeEach(() => {
  folder = useFolder()
  file = join(folder, 'config.json')
})

// Some tests replace a function for good, not just for one call. Without the reset, a failing
// `fsyncSync` would carry over into later tests, as would the recorded `openSync` calls.
afterEach(() => vi.resetAllMocks())

/**
 * The code serves as the message, which `toThrow` matches, and as the `code` property that Node
 * puts on its own errors.
 */
function fail(code: string): () => never {
  return () => {
    throw Object.assign(new Error(code), { code })
  }
}

/**
 * Flushing a file passes without doing anything, so the write gets as far as the rename and fails
 * only at the folder.
 */
function failForFolders(code: string): (fd: number) => void {
  return (fd) => {
    if (fstatSync(fd).isDirectory()) fail(code)()
  }
}

function modeOf(path: string): number {
  return statSync(path).mode & 0o777
}

describe('writeFileAtomic', () => {
  test('a writer killed at any moment leaves the old or the new contents, whole', async () => {
    // The lengths differ as well as the letters, so a truncated or mixed file equals neither
    // version.
    const versions = ['a'.repeat(3_000_000), 'b'.repeat(2_000_000)]
    const program = `
      const { writeFileAtomic } = await import(${JSON.stringify(import.meta.resolve('./jsonFile.ts'))})
      const versions = ['a'.repeat(3_000_000), 'b'.repeat(2_000_000)]
      writeFileAtomic(process.argv[1], versions[0])
      console.log('started')
      for (let i = 1; ; i++) writeFileAtomic(process.argv[1], versions[i % 2])`

    async function writeAndKill(path: string): Promise<void> {
      const child = spawn(process.execPath, ['--input-type=module', '-e', program, path])
      // The child prints only after its first write has returned, so the file exists whenever the
      // kill comes.
      await once(child.stdout, 'data')
      await new Promise((done) => setTimeout(done, Math.random() * 30))
      child.kill('SIGKILL')
      // Once the child has exited it can no longer replace the file during the read.
      await once(child, 'exit')
      // A pattern for so many letters takes seconds.
      expect(versions.includes(readFileSync(path, 'utf8'))).toBe(true)
    }
    await Promise.all(
      Array.from({ length: 8 }, async (_, writer) => {
        // Rounds of one writer share a path and must take turns; the eight writers have a file
        // each and can overlap.
        for (let round = 0; round < 4; round++) await writeAndKill(join(folder, `${writer}.txt`))
      }),
    )
  })

  test('a failed write leaves the old contents and nothing else', () => {
    writeFileAtomic(file, 'old')
    // The first call claims one byte and the second none, which gives the 1/3 in the message.
    vi.mocked(writeSync).mockReturnValueOnce(1).mockReturnValueOnce(0)
    expect(() => writeFileAtomic(file, 'new')).toThrow('writeSync made no progress (1/3 bytes written)')
    vi.mocked(fsyncSync).mockImplementationOnce(fail('ENOSPC'))
    expect(() => writeFileAtomic(file, 'new')).toThrow('ENOSPC')
    vi.mocked(renameSync).mockImplementationOnce(fail('EACCES'))
    expect(() => writeFileAtomic(file, 'new')).toThrow('EACCES')
    expect(readFileSync(file, 'utf8')).toBe('old')
    expect(readdirSync(folder)).toEqual(['config.json'])
  })

  test('a folder that cannot be flushed is reported, with the new contents in place', () => {
    vi.mocked(fsyncSync).mockImplementation(failForFolders('EIO'))
    expect(() => writeFileAtomic(file, 'new')).toThrow(AtomicWriteDurabilityError)
    expect(readFileSync(file, 'utf8')).toBe('new')
    // This file system has no such operation.
    vi.mocked(fsyncSync).mockImplementation(failForFolders('EINVAL'))
    // No expectation is needed: an error thrown here would fail the test.
    writeFileAtomic(file, 'newer')
  })

  test('credentials are closed to others from the first byte', () => {
    const modes: number[] = []
    // `push` returns the new length, here 1, and `&& 0` turns that into zero bytes written. The
    // write therefore stops at its first call, and exactly one mode is recorded.
    vi.mocked(writeSync).mockImplementation((fd) => modes.push(fstatSync(fd).mode & 0o777) && 0)
    expect(() => writeJsonAtomic(file, { key: 'secret' }, 2, { mode: 0o600 })).toThrow('no progress')
    expect(modes).toEqual([0o600])
  })

  test('creates missing folders; the permissions of a replaced file stay when asked', () => {
    const nested = join(folder, 'a', 'b', 'run.sh')
    writeJsonAtomic(nested, { a: 1 }, 2)
    expect(readFileSync(nested, 'utf8')).toBe('{\n  "a": 1\n}')
    chmodSync(nested, 0o750)
    // The byte 0xff is not valid UTF-8, so a detour through a string would change the contents.
    writeFileAtomic(nested, new Uint8Array([0xff, 0]), { preserveMode: true })
    expect(readFileSync(nested)).toEqual(Buffer.from([0xff, 0]))
    expect(modeOf(nested)).toBe(0o750)
  })

  test('removes what crashed writers of the same file left, and nothing else', () => {
    const twoHoursAgo = new Date(Date.now() - 2 * 60 * 60 * 1000)
    // All four are past the one-hour limit, but only the first two have both the prefix
    // `config.json.` and the ending `.tmp`.
    const old = ['config.json.12.left.tmp', 'config.json.tmp', 'config.json.txt', 'sessions.json.12.left.tmp']
    for (const name of old) {
      writeFileSync(join(folder, name), '')
      utimesSync(join(folder, name), twoHoursAgo, twoHoursAgo)
    }
    // Matches by name but was modified just now, so it may belong to a writer still at work.
    writeFileSync(join(folder, 'config.json.13.busy.tmp'), '')
    writeFileAtomic(file, '')
    const left = ['config.json', 'config.json.13.busy.tmp', 'config.json.txt', 'sessions.json.12.left.tmp']
    expect(readdirSync(folder)).toEqual(left)
  })

  test('on Windows a rename waits for a passing reader, and no folder is opened', () => {
    const { platform } = process
    Object.defineProperty(process, 'platform', { value: 'win32' })
    try {
      // Only the first rename fails, so the write succeeds only if it tries again.
      vi.mocked(renameSync).mockImplementationOnce(fail('EPERM'))
      writeFileAtomic(file, 'new')
    } finally {
      Object.defineProperty(process, 'platform', { value: platform })
    }
    expect(readFileSync(file, 'utf8')).toBe('new')
    expect(vi.mocked(openSync).mock.calls.map(([path]) => path)).not.toContain(folder)
  })
})

describe('readJsonFile', () => {
  test.each([
    { damage: '{"a": ', isSyntaxError: true },
    { damage: '[]', isSyntaxError: false },
  ])('$damage is moved to the next free name before anyone can overwrite it', ({ damage, isSyntaxError }) => {
    // Names 0 and 1 are taken, so the damaged file must become `.corrupt-2` and leave the earlier
    // ones alone.
    for (const generation of [0, 1]) writeFileSync(`${file}.corrupt-${generation}`, 'earlier')
    writeFileSync(file, damage)
    const corruptions: JsonCorruption[] = []
    const onCorrupt = (corruption: JsonCorruption) => corruptions.push(corruption)
    expect(readJsonFile(file, { fallback: {}, validate: isRecord, onCorrupt })).toEqual({})
    const preservedPath = `${file}.corrupt-2`
    expect(readFileSync(preservedPath, 'utf8')).toBe(damage)
    expect(corruptions).toEqual([{ error: expect.any(Error), preservedPath }])
    expect(corruptions[0]!.error instanceof SyntaxError).toBe(isSyntaxError)
  })

  test('only a missing file is absent: one that cannot be read or moved raises an error and stays', () => {
    const onCorrupt = vi.fn<(corruption: JsonCorruption) => void>()
    expect(readJsonFile(file, { fallback: 1, onCorrupt })).toBe(1)
    expect(preserveCorruptFile(file)).toBeNull()
    // Reading a folder as a file fails with EISDIR, which says nothing about damaged contents, so
    // no corruption is reported.
    expect(() => readJsonFile(folder, { fallback: 1, onCorrupt })).toThrow('EISDIR')
    expect(onCorrupt).not.toHaveBeenCalled()

    writeFileSync(file, 'damaged')
    vi.mocked(renameSync).mockImplementationOnce(fail('EACCES'))
    expect(() => readJsonFile(file, { fallback: 1, onCorrupt })).toThrow('still holds the original bytes')
    // The callback hears of the damage even though the call then throws; the null path says that
    // nothing was moved.
    expect(onCorrupt).toHaveBeenCalledWith({ error: expect.any(SyntaxError), preservedPath: null })
    expect(readdirSync(folder)).toEqual(['config.json'])
  })

  test('a good file that has taken the place of the damaged one is read, not moved aside', () => {
    writeFileSync(file, '[]')
    // The good file arrives after the damaged text was read but before the verdict on it. The
    // second check sees a record and writes nothing.
    const replacedWhileChecking = (value: unknown) => {
      if (Array.isArray(value)) writeJsonAtomic(file, { version: 1 })
      return isRecord(value)
    }
    expect(readJsonFile(file, { validate: replacedWhileChecking })).toEqual({ version: 1 })

    writeFileSync(file, '[]')
    // Here the good file arrives later still, right before the move. The replacement is used up by
    // this call, so both renames inside it are real, and the second carries off the good file. The
    // folder listing below shows that it came back under its own name.
    vi.mocked(renameSync).mockImplementationOnce((from, to) => {
      writeJsonAtomic(file, { version: 2 })
      renameSync(from, to)
    })
    expect(readJsonFile(file, { validate: isRecord })).toEqual({ version: 2 })
    expect(readdirSync(folder)).toEqual(['config.json'])
  })
})
