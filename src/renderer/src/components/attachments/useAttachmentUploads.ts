import type { AttachmentRef } from '@loomdesk/engine-shared/browser'
import { useEffect, useEffectEvent } from 'react'
import { useStore } from '../../store/index.ts'
import { uploadsOf } from './attachmentUploads.ts'

/** The files that are on their way to a session. `complete` gets each one that has arrived. */
export function useAttachmentUploads(sessionId: string, complete: (attachment: AttachmentRef) => void) {
  const uploads = uploadsOf(sessionId)
  const restore = useEffectEvent((current: typeof uploads) => current.restore(complete))
  useEffect(() => restore(uploads), [uploads])
  return {
    ...useStore(uploads.store),
    addFiles: (files: readonly File[]) => uploads.addFiles(files, complete),
    retryUpload: (clientId: string) => uploads.retryUpload(clientId),
    cancelPendingUpload: (clientId: string) => uploads.cancelPendingUpload(clientId),
    retryRecovery: () => uploads.retryRecovery(complete),
  }
}
