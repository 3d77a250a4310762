/*
 * Exercises the path helpers against real files and links. `root` is set anew before each test,
 * and the store tests resolve names below it. The checks on single names and on `isPathInside`
 * work on text alone, so their paths need not exist.
 */
import { mkdir, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import {
  isPathInside,
  assertSafePathSegment,
  resolveExistingFilePath,
  resolveSafePath,
  SafePathError,
} from './index.ts'

let root: string

beforeEach(() => {
  root = useFolder()
})

test('a name is trimmed, and refused when it is more than one name', () => {
  expect(assertSafePathSegment(' ..notes ')).toBe('..notes')
  // Only the exact names "." and ".." are refused, which is why "..notes" passes above. The last
  // entry exceeds the limit of 255 characters.
  for (const segment of ['', ' ', '.', '..', 'a/b', 'a\\b', 'a\tb', 'a\0', 'a'.repeat(300)]) {
    expect(() => assertSafePathSegment(segment, 'sessionId')).toThrow(
      new SafePathError('sessionId is not a safe relative path component.'),
    )
  }
})

test.each([
  ['/projects/root', true],
  ['/projects/root/src/main.ts', true],
  ['/projects/root/..notes', true],
  ['/projects/root/src/../../secrets', false],
  ['/projects', false],
  ['/projects/root-other', false],
  ['/etc/passwd', false],
])('%s lies within /projects/root: %s', (path, inside) => {
  // For "..notes" the relative way is "..notes", which neither equals ".." nor starts with "../".
  // For "root-other" it is "../root-other", so a shared text prefix does not count as inside.
  expect(isPathInside('/projects/root', path)).toBe(inside)
})

test('a store finds its files below its folder, also before they exist and behind a linked folder', async () => {
  expect(resolveSafePath(root, ['session', 'session.json'])).toBe(join(root, 'session', 'session.json'))

  await mkdir(join(root, 'real', 'session'), { recursive: true })
  await symlink(join(root, 'real'), join(root, 'linked'))
  // Only the components below the root are tested for links, so the root may be one itself. The
  // answer keeps the name "linked", while the last check compares the real paths of both sides.
  expect(resolveSafePath(join(root, 'linked'), ['session'])).toBe(join(root, 'linked', 'session'))
})

test('a store never follows a link out of its folder', async () => {
  await symlink(tmpdir(), join(root, 'outside'))
  // A link without a target does not exist for `existsSync`, so the comparison of real paths is
  // skipped and only `lstatSync` catches it.
  await symlink(join(root, 'nowhere'), join(root, 'dangling'))
  for (const segments of [['outside'], ['outside', 'file'], ['dangling']]) {
    expect(() => resolveSafePath(root, segments)).toThrow('Symlinked path components are not allowed')
  }
})

test('a store without a folder of its own is refused', () => {
  expect(() => resolveSafePath('relative', [])).toThrow('Safe path root must be an absolute path')
  const missing = join(root, 'missing')
  expect(() => resolveSafePath(missing, [])).toThrow(`Safe path root does not exist: "${missing}".`)
})

// The first four names match one of the respelled paths; the fourth needs the split accent and the
// curly apostrophe together. The last is found only by scanning the folder with runs of white
// space collapsed.
test.each([
  ['Screenshot at 9.41.00 AM.png', 'Screenshot at 9.41.00\u202fAM.png'],
  ['caf\u00e9.txt', 'cafe\u0301.txt'],
  ["Ana's plan.md", 'Ana\u2019s plan.md'],
  ["Ren\u00e9e's plan.md", 'Rene\u0301e\u2019s plan.md'],
  ['two  spaces.txt', 'two spaces.txt'],
])('somebody who asks for %j gets the file that looks the same', async (wanted, stored) => {
  await writeFile(join(root, stored), '')
  await expect(resolveExistingFilePath(join(root, wanted))).resolves.toBe(join(root, stored))
})

test('a file that exists is taken as named, and one that does not is not guessed', async () => {
  await writeFile(join(root, "Ana's plan.md"), '')
  await writeFile(join(root, 'Ana\u2019s plan.md'), '')
  // The name as written is tried first, so it wins over its curly twin.
  await expect(resolveExistingFilePath(join(root, "Ana's plan.md"))).resolves.toBe(join(root, "Ana's plan.md"))
  await expect(resolveExistingFilePath(join(root, 'other.md'))).resolves.toBeUndefined()
  // The folder cannot be read here, which counts as an empty list and not as a failure.
  await expect(resolveExistingFilePath(join(root, 'missing', 'other.md'))).resolves.toBeUndefined()
})
