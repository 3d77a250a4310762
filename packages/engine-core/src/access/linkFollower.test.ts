/*
 * Checks on a real temporary folder that resolving many paths through shared lookups gives the
 * same result as resolving each alone, and that access decisions built on it notice changed links
 * and survive unreachable places. Each test adds its own links to the folders made beforehand.
 */
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { decidePathAccess, parsePathRules, quickScope, resolveRealPath } from './index.ts'
import { createLinkFollower } from './linkFollower.ts'

let root: string

beforeEach(() => {
  root = useFolder()
  // Thirty siblings exceed the 20 questions after which a Linux follower lists a folder, so both
  // ways of finding links are used.
  for (let index = 0; index < 30; index += 1) mkdirSync(join(root, `folder${index}`, 'inner'), { recursive: true })
})

test('many paths are resolved as each of them would be alone', () => {
  symlinkSync('folder1', join(root, 'link'))
  symlinkSync('../link/inner', join(root, 'folder2', 'link'))
  // The system cannot open this, as "gone" does not exist; resolving name by name still ends at
  // folder3.
  symlinkSync('gone/../folder3', join(root, 'missing'))
  const names = [...Array.from({ length: 30 }, (_, index) => `folder${index}`), 'link', 'missing', 'gone']
  const paths = names.flatMap((name) => ['', '/inner', '/link', '/link/x', '/no/such/file'].map((end) => name + end))
  const followLinks = createLinkFollower()
  for (const path of paths.map((name) => join(root, name))) expect(followLinks(path)).toBe(resolveRealPath(path))
})

test('a rule about a folder that has become a link holds where the link leads', () => {
  const texts = Array.from({ length: 30 }, (_, index) => `denegar Leer(${root}/folder${index}/**)`)
  const scope = { ...quickScope('normal', root), rules: parsePathRules(texts, 'user').rules }
  const judge = () => decidePathAccess(join(root, 'private', 'key'), 'read', scope).action
  expect(judge()).toBe('allow')
  rmSync(join(root, 'folder29'), { recursive: true })
  symlinkSync('private', join(root, 'folder29'))
  // Each decision builds a new follower, so folder29 now leads to "private", which need not exist.
  expect(judge()).toBe('deny')
})

test('rules and folders that nobody can reach refuse nothing else', () => {
  symlinkSync('loop', join(root, 'loop'))
  // The system reports a missing entry here, so the loop is only found by counting links.
  symlinkSync('gone/../indirect', join(root, 'indirect'))
  writeFileSync(join(root, 'file'), '')
  const places = [
    `${root}/file/x/**`,
    `${root}/loop/**`,
    `${root}/indirect/**`,
    `${root}/\0/**`,
    `/${'x'.repeat(300)}/**`,
    `${'/x'.repeat(9000)}/**`,
  ]
  const texts = places.map((place) => `denegar Todo(${place})`)
  const scope = { ...quickScope('normal', root), rules: parsePathRules(texts, 'user').rules }
  scope.readRoots.unshift({ path: join(root, 'loop', 'x'), origin: 'grant' })
  // A rule dropped in parsing would leave its place untested.
  expect(scope.rules).toHaveLength(places.length)
  expect(decidePathAccess(join(root, 'a.ts'), 'write', scope).action).toBe('allow')
})
