/*
 * Renders the general settings against a bridge whose answers come from a plain object, and works
 * them as a person would, by role and accessible name. The tests cover descriptions and folded
 * cards, a language change that fails to save, and the recording of shortcuts. Two modules are
 * imported for their side effects alone.
 */
import { render, screen, waitFor } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { beforeEach, expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import '../../contributions/all.ts'
import { SettingsPage } from './SettingsPage.tsx'
import './settings.contribution.ts'

/**
 * The bridge handlers read this variable when they are called, so a test can look here for what
 * was really stored.
 */
let config: Record<string, unknown>
// A fresh object and fresh answers for each test also undo the failing `config:set` that the
// language test installs.
beforeEach(() => {
  config = { language: 'en' }
  bridge.answer({
    'config:get': ({ key }: { key: string }) => config[key],
    'config:set': ({ key, value }) => void (config[key] = value),
  })
})

test('a row says what it is for, and a card stays folded', async () => {
  const user = userEvent.setup()
  const { unmount } = render(<SettingsPage section="general" />)
  expect(await screen.findByRole('region', { name: 'Accessibility' })).toBeTruthy()
  const row = screen.getByRole('group', { name: 'Colour vision' })
  // The description is found through the id in `aria-describedby`, which proves that the row is
  // really linked to it.
  expect(document.getElementById(row.getAttribute('aria-describedby')!)?.textContent).toContain('tell apart')
  expect(screen.getByRole('group', { name: 'Theme' }).hasAttribute('aria-describedby')).toBe(false)

  await user.click(screen.getByRole('button', { name: 'Accessibility', expanded: true }))
  // Mounting anew shows that the folded state outlives the component.
  unmount()
  render(<SettingsPage section="general" />)
  expect(await screen.findByRole('button', { name: 'Accessibility', expanded: false })).toBeTruthy()
  expect(screen.getByRole('button', { name: 'Display', expanded: true })).toBeTruthy()
})

test('another language shows at once, and goes back when it cannot be kept', async () => {
  const user = userEvent.setup()
  render(<SettingsPage section="general" />)
  await user.click(await screen.findByRole('radio', { name: 'Español' }))
  await screen.findByRole('region', { name: 'Accesibilidad' })
  await waitFor(() => expect(config.language).toBe('es'))
  // From here saving throws, so `config.language` stays "es" and the page has to return to Spanish
  // by itself.
  bridge.answer({
    'config:set': () => {
      throw new Error('disk full')
    },
  })
  await user.click(screen.getByRole('radio', { name: 'English' }))
  await waitFor(() => expect(screen.getByRole('radio', { name: 'Español', checked: true })).toBeTruthy())
  await screen.findByRole('region', { name: 'Accesibilidad' })

  bridge.answer({ 'config:set': undefined })
  await user.click(screen.getByRole('radio', { name: 'English' }))
  await screen.findByRole('region', { name: 'Accessibility' })
})

test('a shortcut takes the next keys, and one that is taken says so', async () => {
  const user = userEvent.setup()
  render(<SettingsPage section="general" />)
  await user.click(await screen.findByRole('button', { name: 'Settings: Ctrl+,' }))
  // Keys without Ctrl or Alt are no shortcut.
  await user.keyboard('x{Control>}k{/Control}')
  await screen.findByRole('button', { name: 'Settings: Ctrl+K' })
  // Only the changed command is stored, with Ctrl written as `Mod`.
  expect(config['workspace.keybindings']).toEqual({ settings: 'Mod+K' })
  expect(screen.getByText('Has the same keys as “Search”.')).toBeTruthy()

  await user.click(screen.getByRole('button', { name: 'Restore the usual shortcuts' }))
  await screen.findByRole('button', { name: 'Settings: Ctrl+,' })
})
