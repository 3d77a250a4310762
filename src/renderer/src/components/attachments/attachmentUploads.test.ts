/*
 * Runs the uploads of a session against a fake main process and a fake IndexedDB, and checks
 * retry, cancellation, refusal, recovery after a reload and cleanup for lost sessions. Each test
 * opens one or more pages with openPage, steers the moment at which pieces are taken through
 * main.onChunk, and then compares main.calls with the published state. The main process is reset
 * before each test, but the journal is not, so every test uses session ids of its own.
 */
import 'fake-indexeddb/auto'
import { File as TransferableFile } from 'node:buffer'
import type { AttachmentRef, AttachmentUpload } from '@loomdesk/engine-shared/browser'
import { localizedError } from '@loomdesk/ipc/page'
import { ATTACHMENT_CHUNK_BYTES } from '@loomdesk/ipc/constants/attachment'
import { beforeEach, expect, test, vi } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'

/**
 * Two and a half pieces, so a whole upload sends chunks 0, 1 and 2, the last one half full.
 */
const CONTENT = 'x'.repeat(2.5 * ATTACHMENT_CHUNK_BYTES)

// The `File` of this environment cannot be stored in its IndexedDB.
vi.stubGlobal('File', TransferableFile)
// This environment has no workers. The checksum is not compared.
class Thread extends EventTarget {
  postMessage(): void {
    const answer = new MessageEvent('message', { data: { checksum: '0'.repeat(64) } })
    // Answers in a later task, so postMessage has returned before any listener hears of it.
    setTimeout(() => this.dispatchEvent(answer))
  }
  terminate(): void {}
}
vi.stubGlobal('Worker', Thread)
/**
 * The default content is large enough to go in pieces. A test that wants a small file passes its
 * own.
 */
const fileOf = (name: string, content = CONTENT) => new File([content], name, { type: 'text/plain' })

/** Stands in for the main process: what it holds, and the calls that have reached it. */
const main = {
  uploads: new Map<string, AttachmentUpload>(),
  attachments: new Set<string>(),
  calls: [] as string[],
  /** Runs before each piece is taken. */
  onChunk: async () => {},
}

beforeEach(() => {
  Object.assign(main, { uploads: new Map(), attachments: new Set(), calls: [], onChunk: async () => {} })
  const attach = (sessionId: string): AttachmentRef => {
    const attachmentId = `att_${crypto.randomUUID()}`
    main.attachments.add(attachmentId)
    const ref = { attachmentId, sessionId, deviceId: 'local-desktop', name: 'a', mimeType: 'text/plain', sizeBytes: 1 }
    return { ...ref, checksum: '', redactionState: 'not-needed', lifecycle: 'temporary' }
  }
  // Each change must name the current revision and raises it by one: an upload starts at 1 and is
  // at 2 after its first piece. A sender with an outdated revision fails here.
  const change = (uploadId: string, expectedRevision: number, fields: Partial<AttachmentUpload>) => {
    const upload = main.uploads.get(uploadId)!
    if (upload.revision !== expectedRevision) throw new Error('revision conflict')
    const changed = { ...upload, ...fields, revision: upload.revision + 1 }
    main.uploads.set(uploadId, changed)
    return changed
  }
  bridge.answer({
    'attachment:uploadStart': ({ uploadId, sessionId, totalBytes, checksum }) => {
      main.calls.push('start')
      const begun = { revision: 1, state: 'uploading', receivedBytes: 0 } as const
      const upload = { uploadId, sessionId, deviceId: 'local-desktop', totalBytes, checksum, ...begun }
      // A start with a known id returns the upload as it stands, with its received bytes and
      // revision. Resuming relies on this.
      main.uploads.set(uploadId, main.uploads.get(uploadId) ?? upload)
      return main.uploads.get(uploadId)!
    },
    'attachment:uploadChunk': async ({ uploadId, expectedRevision, offset, contentBase64 }) => {
      // Comes before the call is recorded, so a piece that onChunk rejects or holds back shows up
      // neither in calls nor in receivedBytes.
      await main.onChunk()
      main.calls.push(`chunk ${offset / ATTACHMENT_CHUNK_BYTES}`)
      return change(uploadId, expectedRevision, { receivedBytes: offset + atob(contentBase64).length })
    },
    'attachment:uploadComplete': ({ uploadId, sessionId, expectedRevision }) =>
      change(uploadId, expectedRevision, { state: 'completed', attachment: attach(sessionId) }).attachment!,
    'attachment:uploadStatus'({ uploadId }) {
      const upload = main.uploads.get(uploadId)
      if (!upload) throw localizedError('Attachment upload not found', 'attachments.uploadMissing')
      return upload
    },
    'attachment:uploadAbort': ({ uploadId, expectedRevision }) =>
      change(uploadId, expectedRevision, { state: 'aborted' }),
    'attachment:delete': ({ attachmentId }) => void main.attachments.delete(attachmentId),
  })
})

/** What a page that was opened anew does. */
async function openPage(platform: 'linux' | 'win32', sessionId: string) {
  // Fresh modules have no transfers in memory, as after a reload, while the journal and the main
  // process keep what they had.
  vi.resetModules()
  // Has to be set before the import, because the module decides once, while loading, whether it
  // has a journal.
  Object.assign(window.loomDesk!, { platform })
  const { uploadsOf, ...others } = await import('./attachmentUploads.ts')
  const uploads = uploadsOf(sessionId)
  const complete = vi.fn<(attachment: AttachmentRef) => void>()
  return { uploads, complete, state: () => uploads.store.getState(), ...others }
}

/**
 * Keeps a request under way for good, like a page that ends before its answer comes.
 */
const forever = () => new Promise<never>(() => {})

test('a large file goes in pieces, and one that fails is tried again from where it was', async () => {
  const { uploads, complete, state } = await openPage('linux', 's1')
  main.onChunk = async () => {
    // After "start" and "chunk 0" there are two calls, so it is chunk 1 that fails.
    if (main.calls.length === 2) throw new Error('no connection')
  }
  uploads.addFiles([fileOf('log')], complete)
  await expect.poll(state).toMatchObject({ pendingUploads: [{ name: 'log', error: 'no connection' }] })
  expect(state().pendingUploads[0]?.sentBytes).toBe(ATTACHMENT_CHUNK_BYTES)
  main.onChunk = async () => {}
  const { clientId = '' } = state().pendingUploads[0] ?? {}
  uploads.retryUpload(clientId)
  // The second call does nothing, because the first has already marked the transfer as running.
  // Otherwise there would be one more "start" below.
  uploads.retryUpload(clientId)
  await expect.poll(() => complete.mock.calls).toHaveLength(1)
  // Chunk 0 is not sent again: the second start reports one piece as received, and sending goes on
  // from there.
  expect(main.calls).toEqual(['start', 'chunk 0', 'start', 'chunk 1', 'chunk 2'])
  expect(state()).toMatchObject({ pendingUploads: [], hasPendingUploads: false })
})

test.each(['linux', 'win32'] as const)('of a file that is cancelled on %s, nothing is left', async (platform) => {
  const { uploads, complete, state } = await openPage(platform, `cancelled-${platform}`)
  const sending = Promise.withResolvers<void>()
  const { promise, resolve } = Promise.withResolvers<void>()
  // Tells the test that a piece has arrived, then holds it until resolve is called.
  main.onChunk = () => (sending.resolve(), promise)
  uploads.addFiles([fileOf('log')], complete)
  await sending.promise
  // Not awaited yet, since it waits for the running upload to end, and that hangs on the held
  // piece.
  const cancelling = uploads.cancelPendingUpload(state().pendingUploads[0]!.clientId)
  await expect.poll(() => state().pendingUploads).toEqual([])
  // The file has left the list, but its transfer remains until the main process has let go of it.
  expect(state().hasPendingUploads).toBe(true)
  resolve()
  await cancelling
  expect([...main.uploads.values()]).toMatchObject([{ state: 'aborted' }])
  expect(main.calls).toEqual(['start', 'chunk 0'])
  expect(state().hasPendingUploads).toBe(false)
  expect(complete).not.toHaveBeenCalled()
})

test('a small file that cannot be deleted after its cancellation is told, and cancelled again', async () => {
  const { uploads, complete, state } = await openPage('linux', 'small')
  const staging = Promise.withResolvers<void>()
  const { promise, resolve } = Promise.withResolvers<AttachmentRef>()
  let isBusy = true
  const attachment = { attachmentId: 'att_1', sessionId: 'small', deviceId: 'local-desktop' } as AttachmentRef
  bridge.answer({
    'attachment:stage': () => (staging.resolve(), promise),
    'attachment:delete'({ attachmentId }) {
      if (isBusy) throw new Error('The disk is busy.')
      main.attachments.delete(attachmentId)
    },
  })
  uploads.addFiles([fileOf('notes', 'x')], complete)
  await staging.promise
  const { clientId } = state().pendingUploads[0]!
  const cancelling = uploads.cancelPendingUpload(clientId)
  // The main process finishes staging only after the cancellation was asked for, so there is now
  // an attachment to delete.
  main.attachments.add(attachment.attachmentId)
  resolve(attachment)
  // Does not reject although the deletion fails: the failure is published as cancellationError.
  await cancelling
  expect(state()).toMatchObject({ cancellationError: { name: 'notes', error: 'The disk is busy.' } })

  isBusy = false
  // A failed cancellation sets the transfer back to not cancelled, so the same clientId is
  // accepted again.
  await uploads.cancelPendingUpload(clientId)
  expect([...main.attachments, ...complete.mock.calls]).toEqual([])
  expect(state()).toMatchObject({ pendingUploads: [], cancellationError: null })
})

test('a file that the main process refuses can be taken away', async () => {
  const { uploads, complete, state } = await openPage('win32', 'refused')
  bridge.answer({
    'attachment:uploadStart'() {
      throw new Error('Too many attachment uploads are under way in this session')
    },
  })
  uploads.addFiles([fileOf('log')], complete)
  await expect.poll(state).toMatchObject({ pendingUploads: [{ error: expect.stringContaining('Too many') }] })
  // No upload was begun in the main process, and the cancellation must still end without an error.
  await uploads.cancelPendingUpload(state().pendingUploads[0]!.clientId)
  expect(state()).toMatchObject({ pendingUploads: [], hasPendingUploads: false, cancellationError: null })
})

test('on Windows, the next page goes on with what was under way, and forgets what was cancelled', async () => {
  const killed = await openPage('win32', 's2')
  // Lets the first piece through, as only "start" is recorded by then, and holds every later one.
  main.onChunk = () => (main.calls.length > 1 ? forever() : Promise.resolve())
  killed.uploads.addFiles([fileOf('log'), fileOf('dropped')], killed.complete)
  // Only one start: the second file has not reached the main process while the first is being
  // sent.
  await expect.poll(() => main.calls).toEqual(['start', 'chunk 0'])
  const dropped = killed.state().pendingUploads.find(({ name }) => name === 'dropped')
  void killed.uploads.cancelPendingUpload(dropped!.clientId)
  // The entry goes only once the journal holds the cancellation, so the next page will find it
  // there.
  await expect.poll(() => killed.state().pendingUploads).toHaveLength(1)

  main.onChunk = async () => {}
  const { uploads, complete, state } = await openPage('win32', 's2')
  uploads.restore(complete)
  expect(state().restoringUploads).toBe(true)
  await expect.poll(() => complete.mock.calls).toHaveLength(1)
  await expect.poll(state).toMatchObject({ hasPendingUploads: false, restoringUploads: false })
  // The new page adds one start and the two remaining pieces of "log". Nothing is sent for
  // "dropped".
  expect(main.calls).toEqual(['start', 'chunk 0', 'start', 'chunk 1', 'chunk 2'])

  // A third page finds the journal empty, so the finished attachment is not delivered twice.
  const next = await openPage('win32', 's2')
  next.uploads.restore(next.complete)
  await expect.poll(next.state).toMatchObject({ hasPendingUploads: false, restoringUploads: false })
  expect(next.complete).not.toHaveBeenCalled()
})

test('uploads of a session that has gone are forgotten, also when it went while no page was open', async () => {
  const { uploads, complete, state } = await openPage('win32', 'gone')
  main.onChunk = forever
  uploads.addFiles([fileOf('log')], complete)
  await expect.poll(() => main.calls).toHaveLength(1)
  const next = await openPage('win32', 'gone')
  bridge.answer({ 'session:list': [] })
  await next.reconcileAttachmentUploadSessions()
  next.uploads.restore(next.complete)
  // The page that reconciled ignores its uploads from then on, so another page has to show that
  // the journal itself was emptied.
  const opened = await openPage('win32', 'gone')
  opened.uploads.restore(opened.complete)
  await expect.poll(opened.state).toMatchObject({ restoringUploads: false, hasPendingUploads: false })
  // The first page still has its transfer in memory, as cleaning up from another page does not
  // reach it.
  expect(state().hasPendingUploads).toBe(true)
})
