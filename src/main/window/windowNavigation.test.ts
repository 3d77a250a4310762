import { resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { decideNavigation } from './windowNavigation.ts'

const devServer = 'http://127.0.0.1:5173/'
const pageFile = resolve('dist/page/index.html')
const pageUrl = pathToFileURL(pageFile).href

const allow = { action: 'allow' }
const refuse = { action: 'deny', openExternal: false }

test.each([
  ['http://loomdesk.localhost/', allow],
  ['http://loomdesk.localhost:80/any/path?session=1#end', allow],
  ['http://127.0.0.1:5173/gallery.html', allow],
  [`${pageUrl}#settings`, allow],
  [`${pageUrl}/../other.html`, refuse],
  ['file://another-machine/page/index.html', refuse],
  ['blob:http://loomdesk.localhost/5f2c', refuse],
  ['data:text/html,hello', refuse],
  ['mailto:someone@example.com', refuse],
  ['vscode://file/etc/passwd', refuse],
  ['javascript:alert(1)', refuse],
  ['', refuse],
])('%s stays inside or goes nowhere', (url, decision) => {
  expect(decideNavigation(url, devServer, pageFile)).toEqual(decision)
})

test.each([
  'https://example.com/docs',
  'http://loomdesk.localhost.evil.test/',
  'http://loomdesk.localhost@evil.test/',
  'http://loomdesk.localhost:8080/',
  'https://loomdesk.localhost/',
  'http://127.0.0.1:5174/',
])('%s opens in the default browser', (url) => {
  expect(decideNavigation(url, devServer, pageFile)).toEqual({ action: 'deny', openExternal: true, url })
})

test('a server address without a scheme makes nothing internal', () => {
  expect(decideNavigation('mailto:someone@example.com', 'localhost:5173')).toEqual(refuse)
  expect(decideNavigation(pageUrl)).toEqual(refuse)
})
