/*
 * Drives the card through a failed first read, a filled form and a double click on Save, with the
 * bridge answering in place of the main process.
 */
import type { RemoteHost } from '@loomdesk/ipc/areas/remoteHost'
import { render, screen } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { RemoteHostSettings } from './RemoteHostSettings.tsx'

test('a machine is added once by a double click, to a list that could not be read at first', async () => {
  const saved: RemoteHost[] = []
  bridge.answer({
    'remoteHost:list': () => {
      // The failing read shows that adding does not depend on a loaded list.
      throw new Error('The disk is full')
    },
    'remoteHost:save'(host) {
      saved.push(host)
      // Answers with the whole list, as the card publishes this answer in place of its own.
      return saved
    },
  })
  render(<RemoteHostSettings />)
  const user = userEvent.setup()
  await screen.findByText('The disk is full')
  await user.click(screen.getByRole('button', { name: 'Add a machine' }))
  await user.type(screen.getByRole('textbox', { name: 'Name' }), 'Big one')
  await user.type(screen.getByRole('textbox', { name: 'Address' }), 'ada@big')
  await user.dblClick(screen.getByRole('button', { name: 'Save' }))
  await screen.findByText('ada@big')
  expect(saved.map(({ name }) => name)).toEqual(['Big one'])
  // Publishing the saved list also clears the error of the first read.
  expect(screen.queryByText('The disk is full')).toBeNull()
})
