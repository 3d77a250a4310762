/*
 * Checks that a key pressed in a field with `keepFromParents` passes by the React handler of the
 * element around it, yet still arrives at a listener on the window.
 */
import { fireEvent, render, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { keepFromParents } from './keepFromParents.ts'

test('a key press in a field is not for what stands around it, but for the window', () => {
  const onKeyDown = vi.fn<() => void>()
  const followWindow = vi.fn<() => void>()
  // `once` removes the listener after the first key, so it does not outlive the test.
  window.addEventListener('keydown', followWindow, { once: true })
  render(
    <div role="grid" tabIndex={0} onKeyDown={onKeyDown}>
      <input onKeyDown={keepFromParents} />
    </div>,
  )
  fireEvent.keyDown(screen.getByRole('textbox'), { key: 'p', ctrlKey: true })
  expect(onKeyDown).not.toHaveBeenCalled()
  expect(followWindow).toHaveBeenCalledOnce()
})
