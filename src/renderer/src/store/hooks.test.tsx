/*
 * Runs real components against a played bridge to check that views of one subject agree. The first
 * test renders two inputs on the same setting and lets the write fail; the second renders two
 * readers of the folders and holds the answers back by hand, so that a change can fall between a
 * request and its answer.
 */
import { act, render, screen, waitFor } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, test } from 'vitest'
import { bridge } from '../../../../test/support/bridge.ts'
import { toastStore } from '../components/ui/toasts.ts'
import { useConfigValue, useFolders } from './index.ts'

function ServiceAddress() {
  const [value, setValue] = useConfigValue('auth.baseUrl', 'fallback')
  return <input aria-label="name" value={value} onChange={(event) => setValue(event.target.value)} />
}

const shownNames = () => screen.getAllByLabelText<HTMLInputElement>('name').map(({ value }) => value)

test('two views of one setting show the same, and both go back when it cannot be kept', async () => {
  // Reading works and writing fails, so a typed character reaches the point of being saved and
  // then has to be undone.
  bridge.answer({
    'config:get': 'stored',
    'config:set': () => {
      throw new Error('disk full')
    },
  })
  render(
    <>
      <ServiceAddress />
      <ServiceAddress />
    </>,
  )
  // Until the stored value has been answered, both views show the fallback.
  expect(shownNames()).toEqual(['fallback', 'fallback'])
  await waitFor(() => expect(shownNames()).toEqual(['stored', 'stored']))

  await userEvent.type(screen.getAllByLabelText('name')[0]!, '!')
  // The toast is waited for first, because the check below looks only once and would otherwise run
  // before the failure has arrived.
  await waitFor(() => expect(toastStore.getState()[0]?.description).toContain('auth.baseUrl'))
  expect(shownNames()).toEqual(['stored', 'stored'])
})

test('views of the folders share a request, and a change while it is answered has it asked again', async () => {
  const answers: PromiseWithResolvers<void>[] = []
  let onDisk = '/old'
  bridge.answer({
    'folder:list': async () => {
      // The path is taken before the wait, as a real reading would: the first answer still says
      // '/old', although `onDisk` has changed by the time it is released.
      const path = onDisk
      answers.push(Promise.withResolvers())
      await answers.at(-1)!.promise
      return { folders: [{ path, name: path, diskEmpty: false }] }
    },
  })
  const shown: string[] = []
  function Folders() {
    const { folders } = useFolders()
    shown.push(folders.map(({ path }) => path).join())
    return null
  }
  render(
    <>
      <Folders />
      <Folders />
    </>,
  )
  expect(answers).toHaveLength(1)
  onDisk = '/new'
  bridge.play({ kind: 'folders-updated', payload: { folderPath: '/new' } })
  await act(async () => answers[0]!.resolve())
  await waitFor(() => expect(answers).toHaveLength(2))
  await act(async () => answers[1]!.resolve())
  await waitFor(() => expect(shown.at(-1)).toBe('/new'))
  // `shown` holds what each render displayed, so this also catches an outdated list that was
  // visible for a moment only.
  expect(shown).not.toContain('/old')
})
