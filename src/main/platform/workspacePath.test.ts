import { expect, test } from 'vitest'
import { isPathWithinWorkspace } from './workspacePath.ts'

test.each([
  ['/work/root', true],
  ['/work/root/src/main.ts', true],
  ['/work/root/..notes', true],
  ['/work/root/src/../../secrets', false],
  ['/work', false],
  ['/work/root-other', false],
  ['/etc/passwd', false],
])('%s lies within /work/root: %s', (path, inside) => {
  expect(isPathWithinWorkspace(path, '/work/root')).toBe(inside)
})
