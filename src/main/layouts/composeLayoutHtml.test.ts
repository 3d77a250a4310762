/*
 * Compares composed pages with exact strings, so that the places of the policy and the styles and
 * the escaping count to the character. Two tests go to extremes: half a million unfinished tags,
 * and a picture repeated until the page would be too large. The last cases settle when a title
 * that opens the content is dropped.
 */
import { expect, test } from 'vitest'
import { ARTIFACT_HTML_CSP } from '../../shared/documents/artifactHtml.ts'
import { composeLayoutHtml } from './index.ts'

const policy = `<meta http-equiv="Content-Security-Policy" content="${ARTIFACT_HTML_CSP}">`
const style = '<style>p{}</style>'

// The policy goes right behind the opening tag of the head, and the styles right before its
// closing tag. A head inside a comment does not count. Without a head, a new one goes before the
// body tag, or else behind the doctype.
test.each([
  [
    '<html><head lang="es"><title></title></head></html>',
    `<html><head lang="es">${policy}<title></title>${style}</head></html>`,
  ],
  [
    '<!doctype html><!-- <head></head> --><HEAD></HEAD><body>',
    `<!doctype html><!-- <head></head> --><HEAD>${policy}${style}</HEAD><body>`,
  ],
  ['<html><body class="a">', `<html><head>${policy}${style}</head><body class="a">`],
  [' <!DOCTYPE html>text', ` <!DOCTYPE html><head>${policy}${style}</head>text`],
  ['text</head>', `text${policy}${style}</head>`],
])('the policy and the styles find their place in %s', (template, composed) => {
  expect(composeLayoutHtml({ title: '', template, content: '', styles: 'p{}' })).toBe(composed)
})

test('neither a title nor styles open markup, and assets stand in the page', () => {
  const html = composeLayoutHtml({
    title: '</title><script>"{{contenido}}',
    template: '<head><title>{{titulo}}</title></head><body>{{contenido}}</body>',
    content: `<img src="./assets/a.png"><img src="assets/a.png.bak"><img src="https://x.example/assets/a.png">{{titulo}} $&`,
    styles: `p{background:url(assets/a.png)}</STYLE>$'`,
    assets: new Map([['a.png', Uint8Array.of(1, 2, 3)]]),
  })
  // The bytes 1, 2, 3 are AQID in base64.
  const asset = 'data:image/png;base64,AQID'
  expect(html).toBe(
    `<head>${policy}<title>&lt;/title&gt;&lt;script&gt;&quot;{{contenido}}</title>` +
      `<style>p{background:url(${asset})}<\\/style>$'</style></head><body>` +
      `<img src="${asset}"><img src="assets/a.png.bak"><img src="https://x.example/assets/a.png">{{titulo}} $&</body>`,
  )
})

test.each(['<!--', '<head '])('a page full of unfinished %s does not hold up the application', (tag) => {
  const rest = tag.repeat(500_000)
  const html = composeLayoutHtml({ title: '', template: `</head>${rest}`, content: '', styles: 'p{}' })
  expect(html.slice(0, -rest.length)).toBe(`${policy}${style}</head>`)
})

test('a large picture that stands in a thousand places is refused before it fills the memory', () => {
  const content = 'assets/a.png '.repeat(1_000)
  // Ten million bytes become about 13.3 million characters in base64, and a thousand times that is
  // more than one string can hold.
  const assets = new Map([['a.png', new Uint8Array(10_000_000)]])
  expect(() => composeLayoutHtml({ title: '', template: '{{contenido}}', content, styles: '', assets })).toThrow(
    RangeError,
  )
})

// The heading of the content goes only if the template shows the title in an h1 and both say the
// same. Tags inside the heading are ignored, "Q3" alone is another title, and a title in a footer
// leaves the heading where it is.
test.each([
  ['<h1>{{titulo}}</h1>', '<h1 class="a">Q3 &amp; <em>Q4</em></h1><p>', '<h1>Q3 &amp; Q4</h1><p>'],
  ['<h1>{{titulo}}</h1>', '<h1>Q3</h1><p>', '<h1>Q3 &amp; Q4</h1><h1>Q3</h1><p>'],
  ['<footer>{{titulo}}</footer>', '<h1>Q3 &amp; Q4</h1>', '<footer>Q3 &amp; Q4</footer><h1>Q3 &amp; Q4</h1>'],
])('below %s, a text that begins with %s has its title once', (above, content, shown) => {
  const html = composeLayoutHtml({ title: 'Q3 & Q4', template: `${above}{{contenido}}`, content, styles: '' })
  expect(html.endsWith(`</head>${shown}`)).toBe(true)
})
