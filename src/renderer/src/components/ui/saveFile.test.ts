/*
 * Runs saveFile against a bridge that answers in place of the system and records what it was
 * given, once cancelled and once saved.
 */
import { beforeEach, expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { toastStore } from '../../store/toasts.ts'
import { saveFile } from './saveFile.ts'

let written: string | undefined
let shown: string | undefined

beforeEach(() => {
  bridge.answer({
    'system:saveFile'({ defaultName, contentsBase64 }) {
      // Returns before anything is recorded, so written stays undefined.
      if (defaultName === 'unwanted.txt') return { canceled: true }
      written = atob(contentsBase64)
      return { canceled: false, path: `C:\\año 5%\\${defaultName}` }
    },
    'system:revealPath': ({ path }) => void (shown = path),
  })
})

test('a saved file can be shown where it lies, and a cancelled one leaves nothing', async () => {
  await saveFile('unwanted.txt', 'Hi', 'text/plain', { title: 'Exported' })
  expect([written, toastStore.getState()]).toEqual([undefined, []])

  await saveFile('shop.txt', 'Hello', 'text/plain')
  expect(written).toBe('Hello')
  const [toast] = toastStore.getState()
  expect(toast?.title).toBe('Saved as shop.txt')
  toast?.action?.run()
  // The toast's action starts the call without handing back its promise, hence the polling.
  await expect.poll(() => shown).toBe(String.raw`C:\año 5%\shop.txt`)
})
