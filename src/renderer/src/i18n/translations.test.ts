import { localizedError } from '@loomdesk/ipc/page'
import { afterEach, expect, test } from 'vitest'
import { invoke } from '../ipc/index.ts'
import { bridge } from '../../../../test/support/bridge.ts'
import { i18n, languages, setLanguage } from './index.ts'

/** What runs outside the page. */
const sources = import.meta.glob<string>(
  ['../../../main/**/*.ts', '../../../../packages/*/src/**/*.ts', '!**/*.test.ts'],
  {
    query: '?raw',
    import: 'default',
    eager: true,
  },
)

afterEach(() => setLanguage('en'))

test('the page has each text that the main process names by a key, in every language', () => {
  // The key stands behind the readable text, as an argument of its own.
  const call = /\blocalized(?:Error|Text)\([^;]*?\s'(\w+(?:\.\w+)+)'[,)\s]/g
  const keys = Object.values(sources).flatMap((source) => [...source.matchAll(call)].map(([, key = '']) => key))
  expect(keys).toContain('config.managed')
  const missing = languages.flatMap((lng) => keys.filter((key) => !i18n.exists(key, { lng })))
  expect(missing).toEqual([])
})

test('whoever lacks a permission reads which one, in their language', async () => {
  const refusal = localizedError('Forbidden', 'forbidden.permission', { descriptionKey: 'permissions.project.launch' })
  bridge.answer({
    'session:list': () => {
      throw refusal
    },
  })
  await expect(invoke('session:list', {})).rejects.toThrow('does not include this: Start sessions.')
  await setLanguage('es')
  await expect(invoke('session:list', {})).rejects.toThrow('no incluye esto: Iniciar sesiones.')
})
