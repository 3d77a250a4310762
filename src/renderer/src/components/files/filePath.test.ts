/*
 * Checks that `splitPath` writes a character that reverses the reading direction as visible text.
 */
import { expect, test } from 'vitest'
import { splitPath } from './filePath.ts'

test('a name that turns its letters around does not read as another one', () => {
  expect(splitPath('docs/a\u202etxt.exe')).toEqual({ name: 'a\\u{202e}txt.exe', folder: 'docs' })
})
