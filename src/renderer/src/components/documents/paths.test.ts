/*
 * Checks two path helpers with tables of cases: where a link leads, and how a changed picture's
 * copy is named.
 */
import { expect, test } from 'vitest'
import { nameVariant } from './ChangePictureDialog.tsx'
import { resolveLink } from './MarkdownView.tsx'

// Climbing out of the file's own folder counts as leading nowhere, also where the dots are
// percent-encoded.
test.each([
  ['a/b/index.md', 'plan.md#goals', 'a/b/plan.md'],
  ['index.md', './my%20notes.md', 'my notes.md'],
  ['a/b/index.md', '../plan.md', undefined],
  ['a/b/index.md', '%2e%2e/%2e%2e/plan.md', undefined],
  ['index.md', '/etc/hosts', undefined],
  ['index.md', '#goals', undefined],
])('in %s, the link %s leads to %s', (path, link, target) => {
  expect(resolveLink(path, link)).toBe(target)
})

test.each([
  ['a/photo.jpg', 'a/photo-variant.jpg'],
  ['a.b/photo', 'a.b/photo-variant.png'],
])('the changed copy of %s is %s', (path, copy) => {
  expect(nameVariant(path)).toBe(copy)
})
