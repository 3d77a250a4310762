/*
 * Walks through a small made-up folder tree by keyboard and then chooses the same folder twice,
 * refused the first time and accepted the second. The bridge answers each browse from the tree,
 * and the test follows the focus to know which folder is shown.
 */
import { render, screen, waitFor } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, test } from 'vitest'
import { bridge } from '../../../../test/support/bridge.ts'
import { FolderBrowser } from './index.ts'

const tree: Record<string, string[]> = {
  '/home/ada': ['code', 'music'],
  '/home/ada/code': ['engine'],
  '/home': ['ada'],
}

test('a person walks to a folder by keyboard, and a refused choice keeps the dialog with its reason', async () => {
  // For /home/ada the last slash is at index 5, so the parent is /home. The same cut would turn
  // /home into an empty string, hence its own case with null.
  bridge.answer({
    'folder:browse': ({ path = '/home/ada' } = {}) => ({
      path,
      parent: path === '/home' ? null : path.slice(0, path.lastIndexOf('/')),
      home: '/home/ada',
      drives: ['/'],
      folders: (tree[path] ?? []).map((name) => ({ name, path: `${path}/${name}` })),
    }),
  })
  const chosen: string[] = []
  let isOpen = true
  render(
    <FolderBrowser
      open
      onOpenChange={(open) => (isOpen = open)}
      onSelect={(path) => {
        chosen.push(path)
        if (chosen.length === 1) throw new Error('Not a repository')
      }}
    />,
  )
  const user = userEvent.setup()
  await waitFor(() => expect(document.activeElement?.textContent).toBe('code'))
  await user.keyboard('{ArrowRight}')
  await waitFor(() => expect(document.activeElement?.textContent).toBe('engine'))
  await user.keyboard('{ArrowLeft}')
  // Going back up lands on the folder just left.
  await waitFor(() => expect(document.activeElement?.textContent).toBe('code'))

  await user.click(screen.getByRole('button', { name: 'Choose “ada”' }))
  await screen.findByText('Not a repository')
  expect(isOpen).toBe(true)
  await user.click(screen.getByRole('button', { name: 'Choose “ada”' }))
  await waitFor(() => expect(isOpen).toBe(false))
  expect(chosen).toEqual(['/home/ada', '/home/ada'])
})
