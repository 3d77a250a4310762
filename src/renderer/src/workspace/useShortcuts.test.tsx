/*
 * Checks that a command's binding takes a key away from the zoom keys. `Window` listens for zoom
 * keys throughout, and `Commands` joins with the same key only after signing in. Saving the
 * configuration calls `resize`, which makes a change of size countable.
 */
import { fireEvent, render } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { bridge } from '../../../../test/support/bridge.ts'
import { useZoomKeys } from '../components/settings/useZoomKeys.ts'
import type { Command } from '../contributions/commands.ts'
import { useShortcuts } from './useShortcuts.ts'

const run = vi.fn<() => void>()
const resize = vi.fn<() => void>()

function Window({ isSignedIn = false }) {
  useZoomKeys()
  return isSignedIn && <Commands />
}

function Commands() {
  useShortcuts([{ binding: 'Mod+0', run } as unknown as Command])
  return null
}

const press = () => fireEvent.keyDown(document.body, { key: '0', keyCode: 48, ctrlKey: true })

test('keys that the person has given to a command no longer change the size of the interface', () => {
  bridge.answer({ 'config:get': 1, 'config:set': resize })
  const { rerender } = render(<Window />)
  press()
  expect(resize).toHaveBeenCalledOnce()
  rerender(<Window isSignedIn />)
  press()
  expect(run).toHaveBeenCalledOnce()
  // Still the one call from before signing in, so the second press reached the command alone.
  expect(resize).toHaveBeenCalledOnce()
})
