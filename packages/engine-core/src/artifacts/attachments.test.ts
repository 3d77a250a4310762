/*
 * Runs the attachment store and the uploads together over a real `SessionFiles`, with a clock that
 * moves only when a test calls `wait`. `openStores` gives each test its own stores, with limits so
 * small that short strings reach them. `begin` and `send` fill in sizes and checksums, so a test
 * states only content, offset and revision. The expected revisions follow from the calls before:
 * `begin` gives 1, and each accepted change adds one.
 */
import { createHash } from 'node:crypto'
import { appendFileSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { AttachmentStore, AttachmentUploads, SessionFiles } from './index.ts'

const DAY = 24 * 60 * 60_000
const sha256 = (content: string) => createHash('sha256').update(content).digest('hex')

function openStores() {
  let time = 0
  const files = new SessionFiles(useFolder())
  // One object serves both classes: `maxBytes` limits attachments and uploads alike, and the other
  // fields belong to one of them.
  const limits = {
    maxBytes: 100,
    maxImageBytes: 50,
    temporaryTtlMs: 30 * DAY,
    maxChunkBytes: 10,
    maxActiveUploadsPerOwner: 2,
    maxPendingUploadBytesPerOwner: 150,
  }
  const needs = { files, limits, listSecrets: () => ['sk-secret'], now: () => time }
  const store = new AttachmentStore(needs)
  const uploads = new AttachmentUploads({ ...needs, attachments: store })
  return {
    store,
    uploads,
    folder: files.toolArtifactsDir('s1'),
    wait: (duration: number) => void (time += duration),
    // `owner` is spread last, so that a test can replace the device. `content.length` is the size
    // in bytes only because the contents are ASCII.
    begin: (content: string, id = '1', owner: object = {}) =>
      uploads.start({ ...upload(id), totalBytes: content.length, checksum: sha256(content), ...owner }),
    send: (content: string, offset: number, expectedRevision: number, id = '1') =>
      uploads.append({
        ...upload(id),
        content: Buffer.from(content),
        offset,
        expectedRevision,
        checksum: sha256(content),
      }),
  }
}

/**
 * Seven zeros and one character make the eight that an upload id needs at least, so a
 * one-character `id` is enough.
 */
const upload = (id = '1') => ({ sessionId: 's1', deviceId: 'phone', uploadId: `upl_0000000${id}` })

const png = Buffer.from('iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJ', 'base64')

// Each row holds the type expected, the content and the claim. A claim can refine what the bytes
// allow, as with Python, but a PDF claimed for plain text ends as `text/plain`.
test.each([
  ['image/png', png, ''],
  ['image/png', png, 'image/png'],
  ['text/x-python', 'a = 1', 'Text/X-Python'],
  ['text/plain', 'a = 1', 'application/pdf'],
  ['text/plain', '<?xml version="1.0"?><svg/>', 'image/svg+xml'],
  ['image/svg+xml', ' <svg/>', ''],
  ['application/pdf', Buffer.of(0xff, 0), 'application/pdf'],
  ['application/octet-stream', Buffer.of(0xff, 0), 'video/mp4'],
])('what arrives is %s, whatever its sender says', async (mimeType, content, declaredMime) => {
  const { store } = openStores()
  const attachment = { sessionId: 's1', deviceId: 'phone', declaredMime, content: Buffer.from(content) }
  await expect(store.stage(attachment)).resolves.toMatchObject({ mimeType })
  // A claim of JPEG is refused for every row, even where another wrong claim was merely passed
  // over. The message is matched up to the detected type, which differs by row.
  const pretended = store.stage({ ...attachment, declaredMime: 'image/jpeg' })
  await expect(pretended).rejects.toThrow('Attachment MIME mismatch: declared image/jpeg, detected')
})

test('an attachment belongs to its device, and stays only when it is sent', async () => {
  const { store, folder, wait } = openStores()
  const stage = (content: string) => store.stage({ sessionId: 's1', deviceId: 'phone', content: Buffer.from(content) })
  const [sent, unsent] = [await stage('My key is sk-secret.'), await stage('x')]
  expect(sent).toMatchObject({ redactionState: 'redacted', checksum: sha256('My key is [REDACTED].'), sizeBytes: 21 })
  const { path } = await store.locate('s1', sent.attachmentId)
  expect(readFileSync(path, 'utf8')).toBe('My key is [REDACTED].')
  await expect(store.promote('s1', 'window', [sent.attachmentId])).rejects.toThrow('Attachment ownership violation')
  // Ten zeros make a well-formed id, so the call gets past the pattern and fails at the lookup.
  await expect(store.remove('s1', 'phone', 'att_0000000000')).rejects.toThrow('Attachment not found')
  await store.promote('s1', 'phone', [sent.attachmentId])
  // Exactly the time of waiting, which already counts as expired.
  wait(30 * DAY)
  // A broken manifest among the others must not keep the list from being answered.
  writeFileSync(join(folder, 'att_0000000000.json'), '{')
  const listIds = async () => (await store.listForSession('s1')).map(({ attachmentId }) => attachmentId)
  // Compared as sets, since the order of the list does not matter. The expired attachment is still
  // listed until the cleanup.
  expect(new Set(await listIds())).toEqual(new Set([sent.attachmentId, unsent.attachmentId]))
  expect(await store.cleanupExpired('s1')).toBe(1)
  expect(await listIds()).toEqual([sent.attachmentId])
  await expect(store.readOwned('s1', 'phone', sent.attachmentId)).resolves.toMatchObject({ lifecycle: 'promoted' })
  await expect(store.locate('s1', unsent.attachmentId)).rejects.toThrow('Attachment not found')
})

test('an upload goes on where it was, after a lost answer and after a crash', async () => {
  const { uploads, store, folder, begin, send } = openStores()
  // 23 bytes, sent as chunks of 10, 10 and 3 because a chunk may hold 10.
  const content = '0123456789abcdefghijABC'
  expect(await begin(content)).toMatchObject({ revision: 1, receivedBytes: 0, state: 'uploading' })
  await send('0123456789', 0, 1)
  // The same chunk with the old revision, as after a lost answer: nothing is added and the
  // revision stays 2.
  await expect(send('0123456789', 0, 1)).resolves.toMatchObject({ revision: 2, receivedBytes: 10 })
  // The record of these bytes was never written.
  appendFileSync(join(folder, `${upload().uploadId}.part`), 'abcdefghij')
  // The part now holds 20 bytes, but the record counts 10, and the record decides where to go on.
  expect(await begin(content)).toMatchObject({ revision: 2, receivedBytes: 10 })
  await send('abcdefghij', 10, 2)
  await expect(uploads.complete({ ...upload(), expectedRevision: 3 })).rejects.toThrow('incomplete')
  await send('ABC', 20, 3)
  const attachment = await uploads.complete({ ...upload(), expectedRevision: 4 })
  // Completing has raised the revision to 5, yet the old 4 is accepted because the attachment is
  // already there.
  expect(await uploads.complete({ ...upload(), expectedRevision: 4 })).toEqual(attachment)
  expect(await uploads.abort({ ...upload(), expectedRevision: 9 })).toMatchObject({ state: 'completed', attachment })
  expect(readFileSync((await store.locate('s1', attachment.attachmentId)).path, 'utf8')).toBe(content)
  expect(readdirSync(folder).filter((name) => name.endsWith('.part'))).toEqual([])
})

test('a piece that does not fit changes nothing', async () => {
  const { uploads, begin, send } = openStores()
  await begin('0123456789abcde')
  await send('0123456789', 0, 1)
  // Functions, so that each attempt starts only when its turn comes. After 10 of 15 bytes the
  // revision is 2, and it has to stay so through all of them.
  const refusals: [string, () => Promise<unknown>][] = [
    ['Attachment upload chunk exceeds the chunk quota', () => send('0123456789a', 10, 2)],
    ['Attachment upload chunk overlaps different bytes', () => send('9876543210', 0, 2)],
    ['Attachment upload revision conflict: expected 1, current 2', () => send('abcde', 10, 1)],
    ['Attachment upload offset is not contiguous', () => send('bcde', 11, 2)],
    ['Attachment upload exceeds declared size', () => send('abcdef', 10, 2)],
    ['Attachment upload has begun with another file', () => begin('0123456789abcdX')],
    ['Attachment upload ownership violation', () => begin('0123456789abcde', '1', { deviceId: 'other' })],
  ]
  for (const [message, attempt] of refusals) await expect(attempt()).rejects.toThrow(message)
  // Fits in length and has a correct checksum of its own, so it is accepted. Only the checksum of
  // the whole file shows the wrong last byte.
  await send('abcdX', 10, 2)
  await expect(uploads.complete({ ...upload(), expectedRevision: 3 })).rejects.toThrow('checksum mismatch')
})

test('a device has only so much under way, and what is given up leaves nothing', async () => {
  const { uploads, folder, begin, send, wait } = openStores()
  await expect(begin('x'.repeat(101))).rejects.toThrow('exceeds the limit of 100 bytes')
  await begin('x'.repeat(100))
  // 100 and 60 bytes make 160, over the 150 allowed, although only one upload is open.
  await expect(begin('y'.repeat(60), '2')).rejects.toThrow('Too many')
  await send('xxx', 0, 1)
  expect(await uploads.abort({ ...upload(), expectedRevision: 2 })).toMatchObject({ state: 'aborted', revision: 3 })
  await expect(send('xxx', 3, 3)).rejects.toThrow('Attachment upload is aborted')
  // The same 60 bytes fit now, since an aborted upload no longer counts.
  await begin('y'.repeat(60), '2')
  await begin('z', '3', { deviceId: 'window' })
  const own = await uploads.uploadsForOwner({ sessionId: 's1', deviceId: 'phone' })
  expect(own.map(({ state }) => state).toSorted()).toEqual(['aborted', 'uploading'])
  await send('yyy', 0, 1, '2')
  // One more than a day, because an upload goes only when its last change is older than the limit,
  // not when it is just as old.
  wait(DAY + 1)
  await uploads.cleanupIdle('s1')
  // Neither records nor parts remain, whatever their state or device.
  expect(readdirSync(folder)).toEqual([])
})
