/*
 * Opens the stores for what sessions keep beside their conversation and connects them to the
 * channels and the agents. Artifacts, attachments and uploads share one `SessionFiles`, and
 * uploads are given the attachment store to work with. A channel settles which device owns the
 * request, then decodes or reads the content and passes it on, under the session's write access
 * wherever something changes. Sessions receive the artifact store through `extendConfig` and the
 * reading tool through `tools`. `start` cleans up at once and then at intervals until `dispose`.
 */
import { existsSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { join } from 'node:path'
import { AttachmentStore, AttachmentUploads, SessionFiles, ToolArtifactStore } from '@loomdesk/engine-core/artifacts'
import type { SessionConfig } from '@loomdesk/engine-core/host'
import type { SessionToolFamily } from '@loomdesk/engine-core/tool-index'
import { findRootSession } from '@loomdesk/engine-shared'
import { removeHalfWrittenFiles } from '@loomdesk/engine-shared/storage'
import { localizedError } from '@loomdesk/ipc'
import { attachmentChannels } from '@loomdesk/ipc/areas/attachment'
import {
  ATTACHMENT_CHUNK_BYTES,
  DRAFT_LIFETIME_MS,
  MAX_ATTACHED_PICTURE_BYTES,
  MAX_ATTACHMENT_BYTES,
} from '@loomdesk/ipc/constants/attachment'
import { LOCAL_DEVICE_ID, type RequestContext, serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { createMessageAttachments } from './messageAttachments.ts'
import { createReadAttachmentTool } from './readAttachmentTool.ts'

/**
 * One day, 86,400,000 ms.
 */
const CLEANUP_MS = 24 * 60 * 60_000

/**
 * Shared by the attachment store and the uploads, so both ways in obey the same sizes. An owner
 * may have 100 uploads open, but pending bytes are limited to what 20 attachments of the greatest
 * size take.
 */
const limits = {
  maxBytes: MAX_ATTACHMENT_BYTES,
  maxImageBytes: MAX_ATTACHED_PICTURE_BYTES,
  temporaryTtlMs: DRAFT_LIFETIME_MS,
  maxChunkBytes: ATTACHMENT_CHUNK_BYTES,
  maxActiveUploadsPerOwner: 100,
  maxPendingUploadBytesPerOwner: 20 * MAX_ATTACHMENT_BYTES,
}

interface Needs extends ServiceBase {
  /** What must not stand in texts that agents read. */
  listSecrets(): readonly string[]
  /**
   * A function, as the sessions are asked for only when a request or a cleanup runs. They need not
   * exist yet when `openAttachments` is called.
   */
  getSessions(): {
    store: { records(): Iterable<{ id: string }> }
    access: { write<T>(sessionId: string, work: () => T | Promise<T>): Promise<T> }
  }
}

/** Opens what sessions keep beside their conversation. It lies in their folders, and goes with these. */
export function openAttachments({ getSessions, ...needs }: Needs) {
  const { broadcast, dataDir, log } = needs
  const files = new SessionFiles(join(dataDir, 'sessions'))
  const artifactStore = new ToolArtifactStore({
    ...needs,
    files,
    // The event names the root session, so what a session below it delivers is announced there.
    onWritten({ presentation, sessionId }) {
      // Without one it is for agents, such as the whole of an output that was cut.
      if (presentation) broadcast({ kind: 'deliverables-changed', sessionId: findRootSession(sessionId), payload: {} })
    },
  })
  const store = new AttachmentStore({ ...needs, files, limits })
  const uploads = new AttachmentUploads({ ...needs, files, limits, attachments: store })

  // Takes the session from the request itself. The work is passed as a function so that nothing,
  // not even decoding, begins before access is given.
  const write = <Result>({ sessionId }: { sessionId: string }, work: () => Promise<Result>) =>
    getSessions().access.write(sessionId, work)
  // Two rules for the owner: staging, promoting and deleting go through `resolveOwner`, while
  // uploads belong to the calling device. There `deviceId` stands after the spread, so it replaces
  // one that the request may carry.
  const channels = serve(attachmentChannels, {
    'attachment:stage': ({ contentBase64, ...attachment }, context) =>
      write(attachment, () => {
        const deviceId = resolveOwner(attachment, context)
        return store.stage({ ...attachment, deviceId, content: decode(contentBase64) })
      }),
    'attachment:stageFile': ({ path, ...attachment }, context) =>
      write(attachment, async () => {
        const deviceId = resolveOwner(attachment, context)
        return store.stage({ ...attachment, deviceId, content: await readAsItIs(path) })
      }),
    'attachment:uploadStart': (upload, { deviceId }) => write(upload, () => uploads.start({ ...upload, deviceId })),
    'attachment:uploadChunk': ({ contentBase64, ...chunk }, { deviceId }) =>
      write(chunk, () => uploads.append({ ...chunk, deviceId, content: decode(contentBase64) })),
    'attachment:uploadComplete': (upload, { deviceId }) =>
      write(upload, () => uploads.complete({ ...upload, deviceId })),
    'attachment:uploadAbort': (upload, { deviceId }) => write(upload, () => uploads.abort({ ...upload, deviceId })),
    'attachment:uploadStatus': async (upload, { deviceId }) => {
      // The one channel that does without write access, as it only reads. An unknown upload
      // becomes an error that can be shown in the person's language.
      const status = await uploads.readStatus({ ...upload, deviceId })
      if (!status) throw localizedError('Attachment upload not found', 'attachments.uploadMissing')
      return status
    },
    'attachment:promote': (request, context) =>
      write(request, () => store.promote(request.sessionId, resolveOwner(request, context), request.attachmentIds)),
    'attachment:delete': (request, context) =>
      write(request, () => store.remove(request.sessionId, resolveOwner(request, context), request.attachmentId)),
  })

  const cleanUp = async () => {
    const sessions = getSessions()
    for (const { id: sessionId } of sessions.store.records()) {
      // Each session has its own `try`, so that one that fails is logged and the others are still
      // cleaned.
      try {
        const folder = files.toolArtifactsDir(sessionId)
        // Sessions without this folder are passed over before write access is taken for them.
        if (!existsSync(folder)) continue
        // Takes the same access as the channels that stage and upload, as it removes files of the
        // same session.
        await sessions.access.write(sessionId, async () => {
          await store.cleanupExpired(sessionId)
          await uploads.cleanupIdle(sessionId)
          removeHalfWrittenFiles(folder)
        })
      } catch (error) {
        log.warn({ err: error, sessionId }, 'What was never sent could not be removed')
      }
    }
  }
  let cleaning: NodeJS.Timeout | undefined

  const sessionModule = {
    // Copies both levels, so the other options of the executor stay and the config that was passed
    // in is not changed.
    extendConfig: (_: string, config: SessionConfig) => ({
      ...config,
      executorOptions: { ...config.executorOptions, artifactStore },
    }),
    tools: (): SessionToolFamily => ({
      identity: 'attachments',
      category: 'workspace',
      isAlwaysLoaded: true,
      tools: [createReadAttachmentTool({ artifactStore, store })],
    }),
  }
  return {
    artifactStore,
    /** The part that attachments have in messages, for the sessions. */
    ofMessages: createMessageAttachments(store),
    channels,
    sessionModule,
    // Tells only that the store is connected. It looks at no files.
    diagnose: () => ({ artifacts: { status: 'pass' as const, reasonCode: 'artifact-store-wired' } }),
    async start(): Promise<void> {
      // A second `start` sets no second timer, though it does clean again. `unref` lets the
      // process end while the timer is pending.
      cleaning ??= setInterval(() => void cleanUp(), CLEANUP_MS).unref()
      await cleanUp()
    },
    // May come before `start`, as clearing an undefined timer does nothing. It does not wait for a
    // cleanup that is under way.
    dispose: () => clearInterval(cleaning),
  }
}

/** The window keeps the attachments of every device, such as a phone from which a message was taken back. */
function resolveOwner(request: { deviceId: string }, { deviceId }: RequestContext): string {
  // A request from the window for `phone` is resolved to `phone`. A request from a phone gets that
  // phone's own id, whatever device it names.
  return deviceId === LOCAL_DEVICE_ID ? request.deviceId : deviceId
}

/** Fails for what is no base64, which `Buffer` would silently skip. */
function decode(base64: string): Buffer {
  const bytes = Buffer.from(base64, 'base64')
  // Every 3 bytes, begun or whole, take 4 characters. `TWE=` gives 2 bytes and 4 is expected, so
  // it passes; `TWE` without padding has 3 characters and fails, as does `!!!!`, which gives 0
  // bytes. An empty text passes as empty content.
  if (Math.ceil(bytes.length / 3) * 4 !== base64.length) throw new Error('The content is not valid base64.')
  return bytes
}

/** Reads a file up to its present size, as another program may go on writing it. */
async function readAsItIs(path: string): Promise<Buffer> {
  // `await using` closes the file on every way out, errors included.
  await using file = await open(path)
  // Asks the open file rather than the path, so that kind and size belong to the very file that is
  // read below.
  const stats = await file.stat()
  if (!stats.isFile()) throw localizedError(`"${path}" is not a file.`, 'files.notFile', { path })
  // Checked before the buffer is made, as that takes the full size in memory.
  if (stats.size > MAX_ATTACHMENT_BYTES) {
    throw new Error(`Attachment exceeds the limit of ${MAX_ATTACHMENT_BYTES} bytes`)
  }
  // Bytes added since the size was taken are left out. If the file has shrunk instead, `bytesRead`
  // is smaller than the buffer, and the cut below drops the unfilled rest.
  const { buffer, bytesRead } = await file.read(Buffer.alloc(stats.size), 0, stats.size, 0)
  return buffer.subarray(0, bytesRead)
}
