/*
 * Plays one deletion from start to end against a bridge with prepared answers: tick five sessions,
 * confirm, read the outcome, and find the list renewed. Three sessions are deleted, one is pending
 * and one is kept, so each kind of result is covered.
 */
import type { SessionStorageEntry } from '@loomdesk/ipc/areas/sessionStorage'
import { render, screen, within } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { sessionOf } from '../sessions/sessions.fixture.ts'
import { StorageSection } from './StorageSection.tsx'

const KB = 1024

test('of 2,000 sessions a person deletes five, and reads what became of each', async () => {
  const user = userEvent.setup()
  // Sizes fall by 1 KB per session from 2,000 KB, so the first five boxes are the ids 0 to 4.
  let entries = Array.from({ length: 2_000 }, (_, index): SessionStorageEntry => {
    const totalBytes = (2_000 - index) * KB
    const sizes = { transcriptBytes: 0, artifactBytes: totalBytes, totalBytes }
    return {
      sessionId: `id-${index}`,
      title: `Chat ${index}`,
      ...sizes,
      orphan: false,
      durationMs: 0,
      truncated: false,
    }
  })
  // 7,500,000 ms are 2 hours and 5 minutes, and the truncation turns that into "more than 2h 05m"
  // in the row.
  Object.assign(entries[1]!, { durationMs: 7_500_000, truncated: true })
  Object.assign(entries[2]!, { title: undefined, orphan: true })
  const asked: string[][] = []
  bridge.answer({
    'session:list': [
      sessionOf('id-1', { projectPath: '/code/shop', state: 'running' }),
      sessionOf('id-3', { projectPath: '/code/shop', role: 'flowboard' }),
    ],
    'session:storageList': () => entries,
    'session:storageDelete'({ sessionIds }) {
      asked.push(sessionIds)
      // Removes all five, even the two reported as failures. Their titles in the outcome can
      // therefore come from nowhere but the earlier choice.
      entries = entries.filter(({ sessionId }) => !sessionIds.includes(sessionId))
      const failures = [
        { sessionId: 'id-3', error: 'Held. ⟦i18n:sessionRefusal.ownedElsewhere⟧', isPending: true },
        { sessionId: 'id-4', error: 'The disk is read-only.', isPending: false },
      ]
      // 2,000 + 1,999 + 1,998 KB make 5,997 KB, which reads as 5.9 MB.
      return { deleted: ['id-0', 'id-1', 'id-2'], freedBytes: 5_997 * KB, failures }
    },
  })
  render(
    <AppStoreProvider>
      <StorageSection />
    </AppStoreProvider>,
  )
  await screen.findByRole('checkbox', { name: /^Chat 1\s*shop · agents worked more than 2h 05m\s*2 MB$/ })
  const boxes = screen.getAllByRole('checkbox')
  // Guards against drawing a row for each of the 2,000 sessions.
  expect(boxes.length).toBeLessThan(100)
  for (const box of boxes.slice(0, 5)) await user.click(box)
  // The five together have 9,990 KB, and 9,990 / 1,024 is about 9.76.
  await user.click(screen.getByRole('button', { name: 'Delete 5 sessions (9.8 MB)' }))
  const question = within(await screen.findByRole('dialog'))
  question.getByText(/1 of them is still at work and stops.*belongs to a flowboard, which is deleted as well/)
  // Nothing may be sent before the dialog is confirmed.
  expect(asked).toEqual([])
  await user.click(question.getByRole('button', { name: 'Delete 5 sessions' }))

  await screen.findByText('3 sessions were deleted, which freed 5.9 MB.')
  // The focus has to move to the outcome, as the button is disabled once nothing is chosen.
  expect(document.activeElement).toBe(screen.getByRole('status'))
  screen.getByText('“Chat 3” was deleted, but something of it is left. The next start removes it.')
  screen.getByText(/at work in another LoomDesk process/)
  screen.getByText('“Chat 4” was not deleted.')
  screen.getByText('The disk is read-only.')
  expect(asked).toEqual([['id-0', 'id-1', 'id-2', 'id-3', 'id-4']])
  await screen.findByRole('checkbox', { name: /^Chat 5/ })
  expect(screen.queryByRole('checkbox', { name: /^Chat 0/ })).toBeNull()
  // Without a count in its name, the button shows that the selection was emptied.
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Delete' }).disabled).toBe(true)
})
