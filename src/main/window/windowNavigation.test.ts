/*
 * Checks which addresses the window may show, which go to the default browser and which are
 * dropped.
 */
import { expect, test } from 'vitest'
import { decideNavigation } from './windowNavigation.ts'

const allow = { action: 'allow' }
const refuse = { action: 'deny', openExternal: false }

test.each([
  ['http://loomdesk.localhost/', allow],
  ['http://loomdesk.localhost:80/any/path?session=1#end', allow],
  ['file:///home/person/page/index.html', refuse],
  ['blob:http://loomdesk.localhost/5f2c', refuse],
  ['data:text/html,hello', refuse],
  ['mailto:someone@example.com', refuse],
  ['editor://file/etc/passwd', refuse],
  ['javascript:alert(1)', refuse],
  ['', refuse],
])('%s stays inside or goes nowhere', (url, decision) => {
  expect(decideNavigation(url)).toEqual(decision)
})

// Near misses: a longer host name, the page's host as a mere user name, another port, another
// scheme.
test.each([
  'https://example.com/docs',
  'http://loomdesk.localhost.evil.test/',
  'http://loomdesk.localhost@evil.test/',
  'http://loomdesk.localhost:8080/',
  'https://loomdesk.localhost/',
])('%s opens in the default browser', (url) => {
  expect(decideNavigation(url)).toEqual({ action: 'deny', openExternal: true, url })
})
