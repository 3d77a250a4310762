/*
 * Pins down which queries find a path: words parted by blanks match in either order and regardless
 * of case, while parts joined by a slash must follow the path.
 */
import { expect, test } from 'vitest'
import { matchesPath } from './matchesPath.ts'

test.each([
  ['shared planesc', true],
  ['planEsc shared', true],
  ['src/plan', true],
  ['shared/src', false],
  ['shared notes', false],
])('what people remember of src/shared/planEscalation.ts: %s, %s', (query, isMeant) => {
  expect(matchesPath('src/shared/planEscalation.ts', query)).toBe(isMeant)
})

test('a name with blanks is found by its beginning', () => {
  expect(matchesPath('docs/my notes.md', 'my notes')).toBe(true)
})
