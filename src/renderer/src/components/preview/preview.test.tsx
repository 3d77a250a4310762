/*
 * Walks through the life of one preview recipe as a person would: add, fail twice to save, save,
 * then remove. A fake bridge answers `preview:settings` and records what is sent, so the test can
 * tell a refused form from a stored one. The steps build on each other, since the form keeps what
 * was typed before.
 */
import type { PreviewRecipe, PreviewSettings } from '@loomdesk/ipc/areas/preview'
import { render, screen } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { ProjectPreviews } from './PreviewSettings.tsx'

test('a name and a command are enough, and what cannot be right is sent nowhere', async () => {
  const sent: object[] = []
  const recipe: PreviewRecipe = {
    version: 1,
    cleanup: 'stop-job',
    name: 'web',
    command: 'npm start',
    args: [],
    env: {},
  }
  bridge.answer({
    'preview:settings'(input): PreviewSettings {
      // Reads are left out, so the list holds just what was meant to change something.
      if (input.action !== 'read') sent.push(input)
      // Only a save is answered with a recipe. A removal gets an empty list, which brings back the
      // first button at the end.
      const recipes = input.action === 'save' ? [{ name: 'web', recipe }] : []
      return { projectId: 'shop', authenticatedBrowser: false, recipes }
    },
  })
  render(<ProjectPreviews sessionId="s" projectId="shop" />)
  const user = userEvent.setup()
  await user.click(await screen.findByRole('button', { name: 'Add a way to start it' }))
  await user.type(screen.getByRole('textbox', { name: 'Name' }), ' web ')
  await user.type(screen.getByRole('textbox', { name: 'Command' }), 'npm start')
  screen.getByText(/has to know on which port/)
  await user.click(screen.getByRole('button', { name: 'More' }))
  const args = screen.getByRole('textbox', { name: 'Arguments' })
  // The field starts as `[]`, so this makes `[]x`, which does not parse.
  await user.type(args, 'x')
  await user.click(screen.getByRole('button', { name: 'Save' }))
  await screen.findByText(/have to be JSON/)
  await user.type(args, '{Backspace}')
  await user.click(screen.getByRole('radio', { name: 'Always the same' }))
  await user.click(screen.getByRole('button', { name: 'Save' }))
  // The fixed port was left empty, which is no number from 1 to 65535.
  await screen.findByText(/A port is a number/)
  expect(sent).toEqual([])

  await user.click(screen.getByRole('radio', { name: 'Any free one' }))
  // The double click checks that a second click does not send the recipe again.
  await user.dblClick(screen.getByRole('button', { name: 'Save' }))
  await screen.findByText('Saved.')
  // The name arrives trimmed from ` web `, and the path `/` comes from the empty form.
  const saved = { action: 'save', name: 'web', recipe: { ...recipe, readiness: { urlPath: '/' } } }
  expect(sent).toEqual([{ ...saved, sessionId: 's', projectId: 'shop' }])

  await user.click(screen.getByRole('button', { name: 'Edit web' }))
  await user.click(screen.getByRole('button', { name: 'Remove web' }))
  await user.click(await screen.findByRole('button', { name: 'Remove' }))
  await screen.findByRole('button', { name: 'Add a way to start it' })
})
