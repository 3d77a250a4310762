import type { RewindReport } from '@loomdesk/ipc/areas/checkpoint'
import { render, screen, waitFor } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { type Workbench, WorkbenchContext } from '../../contributions/index.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { sessionOf } from '../sessions/sessions.fixture.ts'
import { CheckpointsSection } from './CheckpointsSection.tsx'

const click = async (name: string | RegExp) => userEvent.click(await screen.findByRole('button', { name }))

test('a person reads what goes before it goes, and why it cannot', async () => {
  let report: RewindReport = { messagesRemoved: 4, filesRestored: ['a.txt', 'b.txt'], blockedReasons: [] }
  let isPending = true
  const done: unknown[] = []
  bridge.answer({
    'session:list': [sessionOf('greeter')],
    'checkpoint:list': [{ runCount: 0, ref: 'r', createdAt: 0, nextMessage: 'Say hello' }],
    'checkpoint:restore': ({ checkpointRunCount }) => void done.push(['restore', checkpointRunCount]),
    'rewind:pendingCheck': () => (isPending ? { pending: true, startedAt: 0 } : { pending: false }),
    'rewind:resolvePending': ({ action }) => {
      done.push(action)
      isPending = false
      return null
    },
    'rewind:preview': () => report,
    'rewind:apply': ({ checkpointRunCount }) => {
      done.push(['undo', checkpointRunCount])
      return report
    },
  })
  render(
    <WorkbenchContext value={{ closeView: () => done.push('conversation') } as Partial<Workbench> as Workbench}>
      <AppStoreProvider>
        <CheckpointsSection />
      </AppStoreProvider>
    </WorkbenchContext>,
  )

  await click('Finish it')
  await waitFor(() => expect(screen.queryByRole('button', { name: 'Finish it' })).toBeNull())
  await click(/^Undo up to here/)
  expect((await screen.findByRole('dialog')).textContent).toMatch(/“Say hello” and all after it.*2 files.*a\.txtb\.txt/)
  await click('Cancel')
  expect(done).toEqual(['resume', 'conversation'])
  await click(/^Undo up to here/)
  await click('Undo')
  await waitFor(() => expect(done.slice(2)).toEqual([['undo', 0], 'conversation']))

  const ignoredFiles = { restored: ['.env'], kept: ['.env.test'] }
  report = { ...report, ignoredFiles, filesTooLarge: ['data.db', 'model.bin'] }
  await click(/^Undo up to here/)
  const { textContent } = await screen.findByRole('dialog')
  expect(textContent).toMatch(
    /3 files.*are: \.env\.test\..*are: data\.db, model\.bin\..*git ignores stays.*\.enva\.txt/,
  )
  await click('Cancel')

  report = { ...report, blockedReasons: ['workspace_dirty'] }
  await click(/^Undo up to here/)
  expect((await screen.findByRole('alert')).textContent).toContain('Files have changed')
  await click(/^Put back the files/)
  expect((await screen.findByRole('dialog')).textContent).toContain('a.txt')
  await click('Put back')
  await waitFor(() => expect(done.slice(4)).toEqual([['restore', 0], 'conversation']))
})
