/*
 * Checks how a frontmatter block is recognised, parsed and changed, and that text without a
 * readable block stays whole in the body.
 */
import { expect, test } from 'vitest'
import { changeMarkdownFrontmatter, parseMarkdownFrontmatter } from './index.ts'

// `----: 1` does not close the block, since only blanks may follow the three hyphens on a closing
// line.
test.each([
  ['a mapping', '---\nname: review\ntags: [a]\n---\n# Title\n', { name: 'review', tags: ['a'] }, '# Title\n'],
  ['Windows line ends and a byte-order mark', '\uFEFF---\r\nname: a\r\n---\r\nText', { name: 'a' }, 'Text'],
  ['hyphens inside a value', '---\nname: a --- b\n----: 1\n---', { name: 'a --- b', '----': 1 }, ''],
  ['an empty block', '---\n---\nText', {}, 'Text'],
  ['a list in place of a mapping', '---\n- a\n---\nText', {}, 'Text'],
])('frontmatter with %s is read', (_, content, data, body) => {
  expect(parseMarkdownFrontmatter(content)).toEqual({ data, body, hadFrontmatter: true })
})

// In turn: the block does not open the file, has no closing line, or has text behind its opening
// hyphens.
test.each(['# Title\n---\na: 1\n---\n', '---\na: 1\n', '--- a\n---\n'])('%j has no frontmatter', (content) => {
  expect(parseMarkdownFrontmatter(content)).toEqual({ data: {}, body: content, hadFrontmatter: false })
})

// The last line keeps its bare `\n`: without a new body, only the head is rewritten with the
// file's line ends.
test('a change of the frontmatter leaves all other lines as they are', () => {
  const text = '---\r\nOne\r\nTwo\n'
  const changed = changeMarkdownFrontmatter(`\uFEFF---\r\nname: a # mine\r\n${text}`, { disabled: true })
  expect(changed).toBe(`\uFEFF---\r\nname: a # mine\r\ndisabled: true\r\n${text}`)
})

// The reported line counts from the first one inside the block, as the parser never sees the
// opening hyphens.
test('frontmatter that does not parse is kept, with the reason', () => {
  const content = '---\nname: [a\n---\nText'
  expect(parseMarkdownFrontmatter(content)).toEqual({
    data: {},
    body: content,
    hadFrontmatter: true,
    parseError: expect.stringContaining('line 1'),
  })
})
