/*
 * Checks that `invoke` turns a marked refusal into readable text at the moment the call fails, in
 * the language then active.
 */
import { localizedError } from '@loomdesk/ipc/page'
import { afterEach, expect, test } from 'vitest'
import { bridge } from '../../../../test/support/bridge.ts'
import { setLanguage } from '../i18n/index.ts'
import { invoke } from './index.ts'

afterEach(() => setLanguage('en'))

test('whoever lacks a permission reads which one, in their language', async () => {
  const refusal = localizedError('Forbidden', 'forbidden.permission', { descriptionKey: 'permissions.project.launch' })
  bridge.answer({
    'session:list': () => {
      throw refusal
    },
  })
  await expect(invoke('session:list', {})).rejects.toThrow('does not include this: Start sessions.')
  // Only the language changes between the two calls, so a text translated once and kept would fail
  // here.
  await setLanguage('es')
  await expect(invoke('session:list', {})).rejects.toThrow('no incluye esto: Iniciar sesiones.')
})
