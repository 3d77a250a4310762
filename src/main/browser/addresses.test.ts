import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { directNavigationUrl } from './directNavigation.ts'
import { validateUrlSsrf } from './urlCheck.ts'

test.each([
  ['https://example.com/a?b', 'allowed'],
  ['http://localhost:3000', 'allowed'],
  ['http://[::1]/', 'allowed'],
  ['http://localhost.:3000', 'allowed'],
  ['example', 'no es una URL válida'],
  ['file:///etc/passwd', 'Esquema "file:"'],
  ['http://10.0.0.1/', '"10.0.0.1" es una dirección privada'],
  // Another way to write 10.0.0.1.
  ['http://167772161/', '"10.0.0.1" es una dirección privada'],
  ['http://[::ffff:192.168.0.1]/', 'es una dirección privada'],
  ['http://169.254.169.254/latest', 'metadatos'],
  ['http://metadata.google.internal./', 'metadatos'],
])('an agent that opens %s is told: %s', (url, answer) => {
  const verdict = validateUrlSsrf(url)
  expect(verdict.allowed ? 'allowed' : verdict.reason).toContain(answer)
})

test('this machine is closed where nobody allows it', () => {
  for (const host of ['localhost', '127.9.9.9', '[::1]']) {
    expect(validateUrlSsrf(`http://${host}/`, { allowLocalhost: false })).toMatchObject({ allowed: false })
  }
})

const folder = useFolder(afterAll)
writeFileSync(join(folder, 'README.md'), '')
mkdirSync(join(folder, 'src.dev'))

test.each([
  ['Open example.com.', 'https://example.com/'],
  ['abre la página example.com/a', 'https://example.com/a'],
  ['ve  a HTTP://Example.com!', 'http://example.com/'],
  ['open README.md', undefined],
  ['open src.dev', undefined],
  ['open settings', undefined],
  ['open example.com and read it', undefined],
  ['open', undefined],
  ['open ftp://example.com', undefined],
])('the message "%s" opens %s', (text, url) => {
  expect(directNavigationUrl(text, folder)).toBe(url)
})
