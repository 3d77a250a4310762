/*
 * Tests the folder dialog as a person uses it, by keyboard, mouse and pasted paths, against a
 * small made-up tree of folders. Before each test the bridge is told how to answer the two calls
 * that the dialog makes for its folders. Where the order of answers matters, a test holds a
 * promise back and resolves it by hand. Those that check the choice collect the paths given to
 * `onSelect`.
 */
import type { FolderListing } from '@loomdesk/ipc/areas/folder'
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { beforeEach, expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { FolderBrowser } from './FolderBrowser.tsx'

/**
 * A folder can be listed by its parent and still have no entry of its own, such as `music`:
 * opening it fails.
 */
const tree: Record<string, string[]> = {
  '/home/ada': ['code', 'music', 'website', 'Épée'],
  '/home/ada/code': ['engine'],
  '/home/ada/code/engine': [],
  '/home': ['ada'],
}

beforeEach(() => {
  // The dialog starts beside the last of these, so the order matters: `website` makes it begin in
  // `/home/ada`.
  const folders = ['/elsewhere', '/home/ada/website'].map((path) => ({ path, name: path, diskEmpty: false }))
  bridge.answer({
    'folder:list': { folders },
    'folder:browse': ({ path: requested = '/home' } = {}) => {
      // Does what the file system would do with the dialog's first request: `/home/ada/website/..`
      // becomes `/home/ada`. A request without a path gets `/home`.
      const path = requested.replace(/\/[^/]+\/\.\.$/, '')
      if (!tree[path]) throw new Error(`${path} is gone`)
      return {
        path,
        parent: path === '/home' ? null : path.slice(0, path.lastIndexOf('/')),
        home: '/home/ada',
        drives: ['/'],
        folders: tree[path].map((name) => ({ name, path: `${path}/${name}` })),
      }
    },
  })
})

const emptyFolder = (path: string) => ({ path, parent: '/home', home: '/home/ada', drives: ['/'], folders: [] })

/**
 * Rows take the focus only after a listing has arrived and been drawn, so this has to wait.
 */
const expectFocus = (name: string) => waitFor(() => expect(document.activeElement?.textContent).toBe(name))

test('a person walks to a folder by keyboard from the last one, and a refused choice keeps the dialog', async () => {
  const chosen: string[] = []
  let isOpen = true
  render(
    <FolderBrowser
      open
      onOpenChange={(open) => (isOpen = open)}
      onSelect={(path) => {
        // Noted before the refusal, so the refused attempt counts too and the same path is
        // expected twice at the end.
        chosen.push(path)
        if (chosen.length === 1) throw new Error('Not a repository')
      }}
    />,
  )
  const user = userEvent.setup()
  await expectFocus('website')
  // The search for a letter begins below the focused row and ignores accents, so `e` finds `Épée`.
  // From there `c` finds nothing further down and starts again at the top, with `code`.
  await user.keyboard('e')
  await expectFocus('Épée')
  await user.keyboard('c{ArrowRight}')
  await expectFocus('engine')
  await user.keyboard('{ArrowLeft}')
  await expectFocus('code')

  await user.click(screen.getByRole('button', { name: 'Choose “ada”' }))
  await screen.findByText('Not a repository')
  expect(isOpen).toBe(true)
  await user.click(screen.getByRole('button', { name: 'Choose “ada”' }))
  await waitFor(() => expect(isOpen).toBe(false))
  expect(chosen).toEqual(['/home/ada', '/home/ada'])
})

test('a double click opens one folder, not another one inside that has come under the pointer', async () => {
  render(<FolderBrowser open onOpenChange={() => {}} onSelect={() => {}} />)
  fireEvent.click(await screen.findByRole('button', { name: 'code' }), { detail: 1 })
  const choose = await screen.findByRole<HTMLButtonElement>('button', { name: 'Choose “code”' })
  // The new name appears with the listing, but the button may stay disabled until the loading has
  // ended. Without this wait the last check could fail for that reason alone.
  await waitFor(() => expect(choose.disabled).toBe(false))
  fireEvent.click(screen.getByRole('button', { name: 'engine' }), { detail: 2 })
  // The button would be disabled if the click had opened another folder.
  expect(choose.disabled).toBe(false)
})

test('a pasted path is opened by Enter and chosen by the next, or by the button at once', async () => {
  const chosen: string[] = []
  // `open` stays true whatever the dialog asks for, so the test can go on in it after the first
  // choice.
  render(<FolderBrowser open onOpenChange={() => {}} onSelect={(path) => void chosen.push(path)} />)
  const user = userEvent.setup()
  const paste = async (path: string) => {
    await user.tripleClick(await screen.findByRole('textbox', { name: 'Path of the folder' }))
    await user.paste(path)
  }
  // Covers two rules at once: the quotes are removed first, then `~` becomes `/home/ada`.
  await paste('"~/code/engine"')
  await user.keyboard('{Enter}')
  // The second Enter chooses only once the listing has replaced the typed text. Sent earlier, it
  // would open the path again.
  await screen.findByText('No folders inside')
  await user.keyboard('{Enter}')
  await waitFor(() => expect(chosen).toEqual(['/home/ada/code/engine']))

  await paste('/home/ada/musik')
  // The note was about the folder before.
  expect(screen.queryByText('No folders inside')).toBeNull()
  // The button is named after the typed text before anyone knows whether the folder exists. The
  // path is read first, so the failure keeps `musik` out of `chosen`.
  await user.click(screen.getByRole('button', { name: 'Choose “musik”' }))
  await screen.findByText('/home/ada/musik is gone')
  await paste('/home/ada/code')
  await user.click(screen.getByRole('button', { name: 'Choose “code”' }))
  await waitFor(() => expect(chosen).toEqual(['/home/ada/code/engine', '/home/ada/code']))
})

test('the folder opened last is shown, also when the answer about an earlier one comes after it', async () => {
  render(<FolderBrowser open onOpenChange={() => {}} onSelect={() => {}} />)
  const code = await screen.findByRole('button', { name: 'code' })
  const late = Promise.withResolvers<FolderListing>()
  // Only `code` has to wait. `music` is answered at once, with an empty folder because the tree
  // has no entry for it.
  bridge.answer({ 'folder:browse': ({ path } = {}) => (path === '/home/ada/code' ? late.promise : emptyFolder(path!)) })
  fireEvent.click(code)
  fireEvent.click(screen.getByRole('button', { name: 'music' }))
  await screen.findByRole('button', { name: 'Choose “music”' })
  // `act` lets the late answer run through the dialog before the check, which could otherwise pass
  // too early.
  await act(async () => late.resolve(emptyFolder('/home/ada/code')))
  expect(screen.getByRole('button', { name: 'Choose “music”' })).toBeTruthy()
})

test('a choice is sent once, however often Enter is pressed', async () => {
  const chosen: string[] = []
  const saved = Promise.withResolvers<void>()
  const choose = (path: string) => {
    chosen.push(path)
    return saved.promise
  }
  render(<FolderBrowser open onOpenChange={() => {}} onSelect={choose} />)
  const user = userEvent.setup()
  await user.click(await screen.findByRole('textbox', { name: 'Path of the folder' }))
  // The text is untouched, so Enter chooses the shown folder. The promise is still open at the
  // second Enter, which must therefore be ignored.
  await user.keyboard('{Enter}{Enter}')
  expect(chosen).toEqual(['/home/ada'])
  await act(async () => saved.resolve())
})
