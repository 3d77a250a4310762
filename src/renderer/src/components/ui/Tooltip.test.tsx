/*
 * Walks two icon buttons through keyboard focus, hover and click, and reads which hints are in the
 * page after each step. The steps build on each other: the hint opened by the Tab key has to be
 * gone once the pointer reaches the other button.
 */
import { fireEvent, render, screen, waitFor } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { Archive, Search } from 'lucide-react'
import { expect, test } from 'vitest'
import { IconButton, installFocusSourceTracking } from './index.ts'

const shown = () => screen.queryAllByRole('tooltip').map(({ textContent }) => textContent)

test('a button explains itself to pointer and keyboard from the first time on, one at a time, and not when pressed', async () => {
  installFocusSourceTracking()
  const user = userEvent.setup()
  render(
    <>
      <IconButton icon={Search} label="Search" shortcut="Ctrl K" />
      <IconButton icon={Archive} label="Archive" />
    </>,
  )
  const [search, archive] = screen.getAllByRole('button')
  await user.tab()
  expect(document.activeElement).toBe(search)
  // Label and shortcut are separate pieces of the hint, so their texts join without a space.
  await waitFor(() => expect(shown()).toEqual(['SearchCtrl K']))
  await user.hover(archive!)
  await waitFor(() => expect(shown()).toEqual(['Archive']))
  await user.click(archive!)
  await waitFor(() => expect(shown()).toEqual([]))

  // Moves the focus like a menu that was closed by a click.
  fireEvent.pointerDown(document.body)
  search!.focus()
  expect(shown()).toEqual([])
})
