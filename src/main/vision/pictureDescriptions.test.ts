/*
 * Checks that two readings of one picture, begun together, do not share the fate of the first when
 * it is aborted.
 */
import { SessionFiles } from '@loomdesk/engine-core/artifacts'
import { expect, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { pngPicture } from '../../../test/support/picture.ts'
import { PictureDescriptions } from './pictureDescriptions.ts'

test('an agent reads what a picture shows also when another one, which has asked first, is stopped', async () => {
  const first = new AbortController()
  const descriptions = new PictureDescriptions(new SessionFiles(useFolder()), async (_sessionId, _picture, signal) => {
    if (signal !== first.signal) return 'A cat.'
    first.abort()
    throw new Error('Stopped')
  })
  const picture = { type: 'image', data: pngPicture(), mediaType: 'image/png' } as const
  // The second call finds the first one's promise and waits on it. When that rejects with its
  // signal aborted, it asks anew.
  const readings = [descriptions.read('chat', picture, first.signal), descriptions.read('chat', picture)]
  await expect(Promise.allSettled(readings)).resolves.toMatchObject([
    { status: 'rejected' },
    { status: 'fulfilled', value: 'A cat.' },
  ])
})
