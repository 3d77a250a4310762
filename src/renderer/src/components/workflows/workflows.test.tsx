/*
 * Checks that a workflow somebody has begun to write outlives a restart. openPage plays the
 * restart: it loads the modules anew and opens the editor, while localStorage stays as it was.
 */
import { cleanup, render, screen } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { beforeEach, expect, test, vi } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import type { Workbench } from '../../contributions/index.ts'

beforeEach(() => {
  localStorage.clear()
  bridge.answer({ 'session:list': [], 'workflow:list': [] })
})

/** The page as it is after a start of the application. */
async function openPage() {
  // Drops what the modules hold in memory, so that text found later has to come from storage. The
  // imports must follow the reset and be dynamic, or page and providers would keep the old modules
  // or use different contexts.
  vi.resetModules()
  const [{ AppStoreProvider }, { WorkflowsPage }, { WorkbenchContext }] = await Promise.all([
    import('../sessions/index.ts'),
    import('./WorkflowsPage.tsx'),
    import('../../contributions/index.ts'),
  ])
  render(
    <AppStoreProvider>
      <WorkbenchContext value={{} as Workbench}>
        <WorkflowsPage />
      </WorkbenchContext>
    </AppStoreProvider>,
  )
  await userEvent.click(await screen.findByRole('button', { name: 'New workflow' }))
}

const nameField = () => screen.getByRole<HTMLInputElement>('textbox', { name: 'Name' })

test('a workflow that somebody has begun to write is there again after a restart, until they give it up', async () => {
  await openPage()
  // Tab leads from the name to the first step, and Enter there adds the empty step that is
  // expected below.
  await userEvent.type(nameField(), 'Release{Tab}Read the changes{Enter}')
  cleanup()
  await openPage()
  expect(screen.getAllByRole<HTMLTextAreaElement>('textbox').map(({ value }) => value)).toEqual([
    'Release',
    'Read the changes',
    '',
  ])
  await userEvent.click(screen.getByRole('button', { name: 'Workflows' }))
  await userEvent.click(await screen.findByRole('button', { name: 'Leave' }))
  await userEvent.click(await screen.findByRole('button', { name: 'New workflow' }))
  expect(nameField().value).toBe('')

  cleanup()
  // A draft with a name but no steps does not have the shape of the fields, so it must not be
  // shown.
  localStorage.setItem('loomdesk.draft.new workflow', '{"name":"Of another version"}')
  await openPage()
  expect(nameField().value).toBe('')
})
