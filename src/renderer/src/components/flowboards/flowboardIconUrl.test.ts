/*
 * Checks that each icon in the catalog yields a complete SVG as a data URL, and that searching the
 * catalog matches words in any order.
 */
import { FLOWBOARD_ICON_CATALOG, searchFlowboardIcons } from '@loomdesk/ipc/constants/flowboardIcons'
import { expect, test } from 'vitest'
import { getFlowboardIconDataUrl } from './flowboardIconUrl.ts'

test('every icon that boards can use has a picture', () => {
  for (const { id } of FLOWBOARD_ICON_CATALOG) {
    expect(decodeURIComponent(getFlowboardIconDataUrl(id))).toMatch(
      /^data:image\/svg\+xml;charset=utf-8,<svg .*viewBox="0 0 \d+ \d+"><.+><\/svg>$/s,
    )
  }
  expect(() => getFlowboardIconDataUrl('ph:acorn')).toThrow('Unknown flowboard icon: ph:acorn')
})

const find = (...query: Parameters<typeof searchFlowboardIcons>) => searchFlowboardIcons(...query).map(({ id }) => id)

test('an icon is found by all words of a query, in any order', () => {
  expect(find('  BRANCH   gi ')).toEqual(['ph:git-branch'])
  // The second argument narrows the search to one collection, and this one has no such icon.
  expect(find('git branch', 'fluent-emoji-flat')).toEqual([])
  // Blanks hold no words, so nothing is filtered out.
  expect(find(' ')).toHaveLength(FLOWBOARD_ICON_CATALOG.length)
})
