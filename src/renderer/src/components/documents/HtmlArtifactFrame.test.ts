/*
 * Checks how an HTML text is isolated for the frame, and which place a newer version of it begins
 * at. The inputs are plain strings, and the results are compared as a string or parsed again with
 * DOMParser, so the tests need an environment with a DOM.
 */
import { expect, test } from 'vitest'
import { isolateArtifactHtml } from './HtmlArtifactFrame.tsx'
import { findPageChange } from './pageChange.ts'

test('an HTML document leads nowhere within the window but to its own places', () => {
  // The first link is rewritten and gets its own target. The second stays as written and follows
  // the added base, which replaces the one of the page.
  const links = '<a href="#b">b</a><a href="https://c.example">c</a>'
  const html = `<html><head><title>A</title><base href="https://a.example"></head><body>${links}</body></html>`
  expect(isolateArtifactHtml(html)).toBe(
    `<!doctype html><html><head><meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src data:"><base target="_blank"><title>A</title></head><body><a href="about:srcdoc#b" target="_self">b</a><a href="https://c.example">c</a></body></html>`,
  )
})

test.each([
  [
    'a text that has changed',
    '<h1>A</h1><ul><li>b</li><li><b>c</b></li></ul>',
    '<h1>A</h1><ul><li>b</li><li><b>d</b></li></ul>',
    'd',
  ],
  ['an element that was added', '<h1>A</h1><p>b</p>', '<h1>A</h1><p>new</p><p>b</p>', 'new'],
  ['what stands before the end that has gone', '<h1>A</h1><p>b</p><p>c</p>', '<h1>A</h1><p>b</p>', 'b'],
  ['nothing but the top, when that has changed', 'a<p>b</p>', 'c<p>b</p>', undefined],
])('another version of a page begins at %s', (_, before, now, begins) => {
  // The marked element tells where the page begins. If none is marked, the query gives undefined,
  // as the last case expects.
  const isolated = isolateArtifactHtml(now, findPageChange(before, now))
  const page = new DOMParser().parseFromString(isolated, 'text/html')
  expect(page.querySelector('[style*=scroll-initial-target]')?.textContent).toBe(begins)
})

/**
 * Only the head differs between two of these, so no place is answered and the frame keeps its
 * earlier one.
 */
const inLook = (styles: string) => `<html><head><style>${styles}</style></head><body><p>a</p></body></html>`
test('another look leaves a page where it is', () => {
  expect(findPageChange(inLook('p{}'), inLook('b{}'))).toBeUndefined()
})
