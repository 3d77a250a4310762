/*
 * Checks the cases that a comparison of prefixes gets wrong: `root-other` lies outside, `..notes`
 * is an ordinary name inside, and `src/../../secrets` climbs out.
 */
import { expect, test } from 'vitest'
import { isPathWithinWorkspace } from './workspacePath.ts'

test.each([
  ['/projects/root', true],
  ['/projects/root/src/main.ts', true],
  ['/projects/root/..notes', true],
  ['/projects/root/src/../../secrets', false],
  ['/projects', false],
  ['/projects/root-other', false],
  ['/etc/passwd', false],
])('%s lies within /projects/root: %s', (path, inside) => {
  expect(isPathWithinWorkspace(path, '/projects/root')).toBe(inside)
})
