import { expect, test } from 'vitest'
import { i18n, languages } from './index.ts'

/** What runs outside the page. */
const sources = import.meta.glob<string>(
  ['../../../main/**/*.ts', '../../../../packages/*/src/**/*.ts', '!**/*.test.ts'],
  {
    query: '?raw',
    import: 'default',
    eager: true,
  },
)

test('the page has each text that the main process names by a key, in every language', () => {
  // The key stands behind the readable text, as an argument of its own.
  const call = /\b(?:localized(?:Error|Text)|invalidOperation)\([^;]*?\s'(\w+(?:\.\w+)+)'[,)\s]/g
  const keys = Object.values(sources).flatMap((source) => [...source.matchAll(call)].map(([, key = '']) => key))
  expect(keys).toContain('config.managed')
  const missing = languages.flatMap((lng) => keys.filter((key) => !i18n.exists(key, { lng })))
  expect(missing).toEqual([])
})
