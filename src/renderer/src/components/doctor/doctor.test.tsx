/*
 * Renders the set-up card, and in the second test the notice beside it, against a bridge whose
 * answers change as the person clicks. The first test follows problems from their cures to a clean
 * list, the second follows safe mode from a damaged setting through each write. Elements are found
 * by their English words, so a change in `doctor.texts.ts` can fail these tests.
 */
import type { DoctorCheck, SafeModeState } from '@loomdesk/ipc/areas/system'
import { render, screen } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, test, vi } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { WorkbenchContext } from '../../contributions/workbench.ts'
import { DoctorSection } from './DoctorSection.tsx'
import { SafeModeNotice } from './SafeModeNotice.tsx'

test('what is wrong stands first, each with its cure, and goes once it is cured', async () => {
  const user = userEvent.setup()
  const opened: unknown[] = []
  // Reassigned further down. The bridge is given a function, so the next read gets the new list.
  let checks: DoctorCheck[] = [
    { id: 'runtime', state: 'ok', detail: 'desktop' },
    { id: 'git', state: 'error', detail: 'spawn git ENOENT ⟦i18n:git.notInstalled⟧', action: 'installGit' },
    { id: 'providers', state: 'error', detail: '0 configured', action: 'openProviderSettings' },
    { id: 'safe-mode', state: 'error', detail: 'damaged', action: 'turnOffSafeMode' },
  ]
  bridge.answer({
    'system:doctor': () => checks,
    'system:openExternal': ({ url }) => void opened.push(url),
    'system:safeModeGet'() {
      throw new Error('support.safeMode must be an object')
    },
    'system:safeModeSet'(state) {
      // Drops the check for safe mode, the fourth, as if the write had cured it. `damaged` then
      // leaves the screen only if the checks are read again after the write.
      checks = checks.slice(0, 3)
      return state
    },
  })
  render(
    <WorkbenchContext value={{ openView: (...view: unknown[]) => opened.push(view) } as never}>
      <DoctorSection />
    </WorkbenchContext>,
  )
  await screen.findByText(/Git is not installed/)
  // The `runtime` check is in order, so it is behind the closed button and not rendered at all.
  expect(screen.queryByText('Application')).toBeNull()
  await user.click(screen.getByRole('button', { name: 'Get Git' }))
  await user.click(screen.getByRole('button', { name: 'Open provider settings' }))
  // In the order of the clicks: the bridge pushed an address as a plain string, `openView` its
  // list of arguments.
  expect(opened).toEqual([expect.stringMatching(/^https:/), ['settings', { section: 'providers' }]])
  await user.click(screen.getByRole('button', { name: 'Turn safe mode off' }))
  await vi.waitFor(() => expect(screen.queryByText('damaged')).toBeNull())

  checks = checks.slice(0, 1)
  window.dispatchEvent(new Event('focus'))
  // The button has this name only when no error is left, so finding it also waits for the new
  // list.
  await user.click(await screen.findByRole('button', { name: 'Everything is in order' }))
  await screen.findByText('Application')
})

/**
 * Asks for the position as well as the name, so a click waits until the switch shows the outcome
 * of the one before.
 */
const findSafeMode = (checked: boolean) => screen.findByRole('switch', { name: 'Safe mode', checked })

test('safe mode keeps all out until the person lets something in, and its switch writes a damaged setting anew', async () => {
  const user = userEvent.setup()
  const sent: SafeModeState[] = []
  // Empty until the first write, and reading throws as long as it is, which stands for the damaged
  // setting.
  let stored: SafeModeState | undefined
  bridge.answer({
    'system:doctor': [],
    'system:safeModeGet'() {
      if (!stored) throw new Error('support.safeMode must be an object')
      return stored
    },
    'system:safeModeSet'(state) {
      sent.push(state)
      return (stored = state)
    },
  })
  render(
    <WorkbenchContext value={{} as never}>
      <DoctorSection />
      <SafeModeNotice />
    </WorkbenchContext>,
  )
  // Has the state read again, which another test may have read before.
  window.dispatchEvent(new Event('focus'))
  const explanation = /they are all listed here again/
  await screen.findByText(explanation)
  // The damaged setting shows as on, so the first click writes safe mode off. The second turns it
  // on with both components isolated.
  await user.click(await findSafeMode(true))
  await user.click(await findSafeMode(false))
  await screen.findByText(explanation)
  await user.click(await screen.findByRole('button', { name: 'Project: isolated' }))
  await vi.waitFor(() => expect(screen.queryByRole('button', { name: 'Project: isolated' })).toBeNull())
  // Safe mode is still on, but `project` is no longer isolated, and the notice depends on that
  // alone.
  expect(screen.queryByText(explanation)).toBeNull()
  expect(sent).toEqual([
    { enabled: false, isolated: [] },
    { enabled: true, isolated: ['project', 'plugins'] },
    { enabled: true, isolated: ['plugins'] },
  ])
})
