/*
 * Checks that rewriting a person's file changes its contents and nothing else about it, and what
 * remains when the disk fails midway. The links and modes are real; failures come from spied
 * `node:fs` functions that throw an error with a chosen code.
 */
import {
  chmodSync,
  ftruncateSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { writeFileAtomicPreservingMode } from './index.ts'

// The real functions, each of which a test can make fail.
vi.mock(import('node:fs'), { spy: true })

let folder: string
let file: string

beforeEach(() => {
  folder = useFolder()
  file = join(folder, 'config.json')
})

afterEach(() => vi.resetAllMocks())

function fail(code: string): () => never {
  return () => {
    throw Object.assign(new Error(code), { code })
  }
}

test("a person's file keeps its identity, links and permissions", () => {
  const script = join(folder, 'script.sh')
  const hardLink = join(folder, 'hard')
  const symbolicLink = join(folder, 'symbolic')
  writeFileAtomicPreservingMode(script, 'a long first version')
  chmodSync(script, 0o755)
  // A hard link shares the inode. It shows the new contents only if the file was rewritten in
  // place, not replaced.
  linkSync(script, hardLink)
  symlinkSync('script.sh', symbolicLink)
  writeFileAtomicPreservingMode(symbolicLink, 'short')
  expect([script, hardLink, symbolicLink].map((path) => readFileSync(path, 'utf8'))).toEqual(Array(3).fill('short'))
  expect(statSync(script).mode & 0o777).toBe(0o755)
  expect(readdirSync(folder)).toEqual(['hard', 'script.sh', 'symbolic'])
})

test.skipIf(process.platform === 'win32')('a link that passes through another one leads where the system goes', () => {
  mkdirSync(join(folder, 'dotfiles', 'editor'), { recursive: true })
  symlinkSync('dotfiles/editor', join(folder, 'editor'))
  // The system follows `editor` first, so ".." leads to `dotfiles`. Resolved as text, the path
  // would be `config.json` in the outer folder.
  symlinkSync('editor/../config.json', join(folder, 'link'))
  const meant = join(folder, 'dotfiles', 'config.json')
  for (const path of [meant, file]) writeFileSync(path, 'old')
  writeFileAtomicPreservingMode(join(folder, 'link'), 'new')
  expect([meant, file].map((path) => readFileSync(path, 'utf8'))).toEqual(['new', 'old'])
})

test('the old contents survive a full disk, before and during the rewrite', () => {
  writeFileSync(file, 'old')
  // The first write is that of the copy, so the file itself is still untouched.
  vi.mocked(writeSync).mockImplementationOnce(fail('ENOSPC'))
  expect(() => writeFileAtomicPreservingMode(file, 'longer')).toThrow('ENOSPC')
  // Now "longer" already stands over "old" when the cut fails. The second attempt, which restores,
  // succeeds and cuts the file back to three bytes.
  vi.mocked(ftruncateSync).mockImplementationOnce(fail('ENOSPC'))
  expect(() => writeFileAtomicPreservingMode(file, 'longer')).toThrow('ENOSPC')
  expect(readFileSync(file, 'utf8')).toBe('old')
  expect(readdirSync(folder)).toEqual(['config.json'])
})

test('when even the old contents cannot be put back, the new ones are kept whole beside the file', () => {
  writeFileSync(file, 'old')
  // Without `Once` the restoring fails too, which is the case where the copy must stay.
  vi.mocked(ftruncateSync).mockImplementation(fail('EIO'))
  expect(() => writeFileAtomicPreservingMode(file, 'longer')).toThrow(/neither written nor restored/)
  const copy = readdirSync(folder).find((name) => name.endsWith('.tmp'))!
  expect(readFileSync(join(folder, copy), 'utf8')).toBe('longer')
})
