import { expect, test } from 'vitest'
import { isolateArtifactHtml } from './HtmlArtifactFrame.tsx'

test('an HTML document leads nowhere within the window but to its own places', () => {
  const links = '<a href="#b">b</a><a href="https://c.example">c</a>'
  const html = `<html><head><title>A</title><base href="https://a.example"></head><body>${links}</body></html>`
  expect(isolateArtifactHtml(html)).toBe(
    `<!doctype html><html><head><meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src data:"><base target="_blank"><title>A</title></head><body><a href="about:srcdoc#b" target="_self">b</a><a href="https://c.example">c</a></body></html>`,
  )
})
