/*
 * Mounts two components that use the folder hook side by side and checks that they cause one
 * `folder:list` request between them, and that an update event arriving before its answer leads to
 * a second. The test releases each answer by hand, so it decides what happens between a question
 * and its reply.
 */
import { act, render, waitFor } from '@testing-library/react'
import { expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { useFolders } from './index.ts'

test('views of the folders share a request, and a change while it is answered has it asked again', async () => {
  const answers: PromiseWithResolvers<void>[] = []
  let onDisk = '/old'
  bridge.answer({
    'folder:list': async () => {
      // Taken before the wait, so the first answer still carries '/old' although `onDisk` is
      // '/new' when it resolves.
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
  // `shown` gathers the renders of both views, so an outdated list that appeared only briefly
  // fails here too.
  expect(shown).not.toContain('/old')
})
