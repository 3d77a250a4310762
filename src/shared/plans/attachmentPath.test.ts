/*
 * A slash at the folder's end changes nothing, "shop2" does not count as inside "shop", and only
 * Windows folders ignore capitals, which the answer keeps.
 */
import { expect, test } from 'vitest'
import { toProjectRelative } from './attachmentPath.ts'

test.each([
  ['/work/shop/', '/work/shop/docs/plan.md', 'docs/plan.md'],
  ['/work/shop', '/work/shop2/plan.md', undefined],
  ['/work/shop', '/work/Shop/plan.md', undefined],
  [String.raw`C:\Work\shop`, String.raw`c:\work\shop\Docs\plan.md`, 'Docs/plan.md'],
])('in %s, %s is %s', (folder, path, relative) => {
  expect(toProjectRelative(folder, path)).toBe(relative)
})
