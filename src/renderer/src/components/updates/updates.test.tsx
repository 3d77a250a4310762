/*
 * Tests the update line and the settings card against a bridge that plays the part of the
 * application. Statuses arrive in two ways, as answers to calls and as events sent by `tell`, and
 * both end in the status that the components share. The expectations read the English texts, so a
 * changed wording has to be changed here as well.
 */
import type { UpdateStatus } from '@loomdesk/ipc/areas/system'
import { act, render, screen } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, test, vi } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { UpdateChip } from './UpdateChip.tsx'
import { UpdateSettings } from './UpdateSettings.tsx'

const idle: UpdateStatus = {
  state: 'idle',
  current: '0.1.0',
  latest: null,
  updateAvailable: false,
  feedUrl: 'https://releases.example.com',
}
const found: UpdateStatus = { ...idle, state: 'available', latest: '0.2.0', updateAvailable: true }

/**
 * `act` lets React finish drawing, so the next line can look at the page without waiting.
 */
const tell = (status: UpdateStatus) => act(() => bridge.play({ kind: 'update-status', payload: status }))
const readPercent = () => screen.getByRole('progressbar').getAttribute('aria-valuenow')

test('a new version is silent until it is there, and one press restarts into it', async () => {
  const restart = vi.fn<() => void>()
  bridge.answer({ 'system:updateStatus': idle, 'system:installUpdate': () => restart() })
  const { container } = render(<UpdateChip />)
  // An error stays silent here just as idle does.
  for (const status of [idle, { ...idle, state: 'error', error: 'The feed is down.' } as const]) {
    tell(status)
    expect(container.textContent).toBe('')
  }
  tell(found)
  const button = await screen.findByRole<HTMLButtonElement>('button', { name: 'New version found' })
  // The version has been found but not downloaded, so there is nothing to restart into yet.
  expect(button.disabled).toBe(true)
  tell({ ...found, state: 'downloading', percent: 42 })
  expect(readPercent()).toBe('42')
  // Without a percentage the bar falls back to 0 and does not keep the 42 from before.
  tell({ ...found, state: 'downloading' })
  expect(readPercent()).toBe('0')
  tell({ ...found, state: 'downloaded' })
  await userEvent.click(screen.getByRole('button', { name: 'Restart to update' }))
  expect(restart).toHaveBeenCalledOnce()
})

test('the settings say without being asked why a new version did not come', async () => {
  // The part in brackets names a text and its values. The sentence expected below differs from the
  // plain words in front of it, which proves that the translation was used.
  const error = 'Version 0.2.0 did not start on this machine. ⟦i18n:updates.notStarted {"version":"0.2.0"}⟧'
  bridge.answer({ 'system:updateStatus': { ...idle, state: 'error', error } })
  render(<UpdateSettings />)
  expect(await screen.findByText('Version 0.2.0 did not start on this machine, so this one goes on.')).toBeTruthy()
})

// Each row pairs the status a check returns with its sentence. The last two are both errors:
// without a reason the general sentence appears, and a reason without a marker is shown as it
// stands.
test.each<[string, UpdateStatus]>([
  ['Version 0.1.0 is the newest.', idle],
  ['Version 0.2.0 has been found.', found],
  ['This copy does not update itself.', { ...idle, state: 'unsupported' }],
  ['Nothing could be read where new versions are published.', { ...idle, state: 'error' }],
  [
    'updates.feedUrl is not a valid URL: x',
    { ...idle, state: 'error', error: 'updates.feedUrl is not a valid URL: x' },
  ],
])('the settings say what a check has found: %s', async (sentence, status) => {
  // The page starts idle in each row, so the sentence must come from the check and not from the
  // first reading.
  bridge.answer({ 'system:updateStatus': idle, 'system:checkUpdate': status })
  render(<UpdateSettings />)
  await userEvent.click(await screen.findByRole('button', { name: 'Check now' }))
  expect(await screen.findByText(sentence)).toBeTruthy()
})
