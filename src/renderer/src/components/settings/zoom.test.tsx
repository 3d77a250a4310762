/*
 * Checks that keys, wheel and slider all end in the same stored `ui.zoom`. The bridge answers
 * config requests from the local `zoom`, so each step starts from the size that the one before has
 * left, and their order matters.
 */
import { fireEvent, render, screen, waitFor } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../ui/index.ts'
import { useZoomKeys } from './useZoomKeys.ts'
import { ZoomSlider } from './ZoomSlider.tsx'

function Window() {
  useZoomKeys()
  return (
    <DropdownMenu>
      <DropdownMenuTrigger>Account</DropdownMenuTrigger>
      <DropdownMenuContent>
        <DropdownMenuItem>Settings</DropdownMenuItem>
        <ZoomSlider />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

const turn = (deltaY: number) => {
  // It has to be cancelable: `dispatchEvent` answers false only when a listener could prevent the
  // default.
  const wheel = new Event('wheel', { bubbles: true, cancelable: true })
  return document.body.dispatchEvent(Object.assign(wheel, { ctrlKey: true, deltaY }))
}

test('keys, wheel, pinch and slider change one size', async () => {
  let zoom = 1
  bridge.answer({
    'config:get': () => zoom,
    'config:set': ({ value }) => void (zoom = value as number),
  })
  const user = userEvent.setup()
  render(<Window />)
  const isKept = (value: number) => waitFor(() => expect(zoom).toBe(value))

  // The browser is kept from changing a size of its own.
  expect(fireEvent.keyDown(document.body, { ctrlKey: true, keyCode: 187 })).toBe(false)
  await isKept(1.05)
  expect(turn(120)).toBe(false)
  // One big turn is cut to 10, which makes two steps of 5: 1.05 - 2 * 0.05 = 0.95.
  await isKept(0.95)
  // Each small turn is less than a step, but 20 * 2 = 40 makes eight steps: 0.95 + 0.4 = 1.35.
  for (let moved = 0; moved < 20; moved++) turn(-2)
  await isKept(1.35)
  // Eighteen steps would lead to 2.25, so this meets the upper limit.
  for (let moved = 0; moved < 9; moved++) turn(-120)
  await isKept(1.5)

  await user.click(screen.getByRole('button', { name: 'Account' }))
  const slider = screen.getByRole('slider', { name: 'Size of the interface' })
  expect(slider.getAttribute('aria-valuetext')).toBe('150 %')
  await user.keyboard('{ArrowUp}')
  expect(document.activeElement).toBe(slider)
  fireEvent.change(slider, { target: { value: '1.2' } })
  // Moving the slider stores nothing yet; 1.2 is kept once a key has been pressed and released.
  expect(zoom).toBe(1.5)
  fireEvent.keyDown(slider, { key: 'Home' })
  fireEvent.keyUp(slider, { key: 'Home' })
  await isKept(1.2)
  expect(document.activeElement).toBe(slider)

  fireEvent.keyDown(document.body, { ctrlKey: true, keyCode: 48 })
  await isKept(1)
})
