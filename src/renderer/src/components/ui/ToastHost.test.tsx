/*
 * Checks how long toasts stay in `ToastHost` and how they leave: by time, by button or by id. The
 * clock is faked, so seconds pass at once, and each step runs in `act` so that React has drawn the
 * result before it is read. Every test ends with no toast left, as the store is shared between
 * them.
 */
import { act, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { dismissToast, pushToast } from '../../store/index.ts'
import { ToastHost } from './index.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a toast stays for its time or until it is dismissed, and many of them wait for room', () => {
  render(<ToastHost />)
  act(() => {
    pushToast({ title: 'Short', durationMs: 1000 })
    for (const title of ['Two', 'Three', 'Four', 'Five']) pushToast({ title })
  })
  expect(shown()).toEqual(['Short', 'Two', 'Three', 'Four'])

  // Short leaves after its own 1000 ms, which makes room for Five, the fifth.
  act(() => void vi.advanceTimersByTime(1000))
  expect(shown()).toEqual(['Two', 'Three', 'Four', 'Five'])

  fireEvent.click(screen.getAllByRole('button', { name: 'Dismiss' })[0]!)
  expect(shown()).toEqual(['Three', 'Four', 'Five'])

  // The six seconds of the fifth toast begin when it is shown.
  act(() => void vi.advanceTimersByTime(5000))
  // At 6000 ms Three and Four have had their time. Five came at 1000 ms and has 1000 ms left.
  expect(shown()).toEqual(['Five'])
  act(() => void vi.advanceTimersByTime(1000))
  expect(shown()).toEqual([])
})

test('a toast stays while somebody points at it', () => {
  render(<ToastHost />)
  act(() => void pushToast({ title: 'Not saved', description: 'The disk is full. '.repeat(20) }))
  fireEvent.pointerEnter(screen.getByRole('status'))
  act(() => void vi.advanceTimersByTime(60_000))
  expect(shown()).toHaveLength(1)
  fireEvent.pointerLeave(screen.getByRole('status'))
  // Leaving starts the full six seconds again, however long the toast was held.
  act(() => void vi.advanceTimersByTime(6000))
  expect(shown()).toEqual([])
})

test('a toast can be taken back by its id', () => {
  render(<ToastHost />)
  let id!: number
  act(() => void (id = pushToast({ title: 'Copying…', description: '3 files' })))
  expect(screen.getByRole('status').textContent).toBe('Copying…3 files')
  act(() => dismissToast(id))
  expect(screen.queryByRole('status')).toBeNull()
})

/**
 * The first child holds title and description but not the buttons.
 */
const shown = () => screen.queryAllByRole('status').map((toast) => toast.firstElementChild!.textContent)
