/*
 * Runs the renaming of a row through real key sequences, checking which names are reported, how
 * often the row is activated and where the focus ends.
 */
import { render, screen } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, test } from 'vitest'
import { EditableTitle } from './index.ts'

// The fourth case deletes the selected name and types a space, which trims to nothing.
test.for([
  { what: 'Enter keeps the new name', keys: 'site{Enter}', names: ['site'] },
  { what: 'leaving the field keeps it too', keys: 'site{Tab}', names: ['site'] },
  { what: 'Escape does not', keys: 'site{Escape}', names: [] },
  { what: 'an empty name changes nothing', keys: '{Delete} {Enter}', names: [] },
  { what: 'nor does the same one', keys: 'website{Enter}', names: [] },
])('a double click renames a row: $what', async ({ keys, names }) => {
  const user = userEvent.setup()
  const opened: string[] = []
  const given: string[] = []
  render(
    <>
      <EditableTitle
        title="website"
        label="Folder"
        onActivate={() => opened.push('website')}
        onRename={(name) => given.push(name)}
      />
      <button type="button">Next</button>
    </>,
  )
  await user.dblClick(screen.getByRole('button', { name: 'website' }))
  // The old name is selected, so typing replaces it.
  await user.keyboard(keys)

  expect(given).toEqual(names)
  // A double click sends two clicks, and only the first may activate the row.
  expect(opened).toEqual(['website'])
  const row = screen.getByRole('button', { name: 'website' })
  // Enter and Escape hand the focus back to the row, while Tab must leave it on the next button.
  // The row is still called "website" because the title given here never changes.
  expect(document.activeElement).toBe(keys.includes('Tab') ? screen.getByText('Next') : row)
})
