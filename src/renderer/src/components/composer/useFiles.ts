/*
 * Keeps the two kinds of files that a draft can hold and shows them as one list. With a session,
 * chosen files go to the uploads, whose callback adds the resulting attachment to the draft.
 * Without one, the `File` objects themselves stay in the draft. Both ways pass the same size limit
 * first, and removal finds out by the id which kind it deals with.
 */
import { formatError } from '@loomdesk/engine-shared/browser'
import { MAX_ATTACHMENT_BYTES } from '@loomdesk/ipc/constants/attachment'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { deleteAttachment, useAttachmentUploads } from '../attachments/index.ts'
import { addAttachment, type Prompt, readDraft, updateDraft } from '../sessions/sessionDrafts.ts'
import { useSessionDraft } from './useSessionDraft.ts'

/** The files of a draft. Those of a session are sent to it at once, the others wait until there is one. */
export function useFiles(draftId: string, isSession: boolean) {
  const { t } = useTranslation()
  const { attachments, files } = useSessionDraft(draftId)
  const uploads = useAttachmentUploads(draftId, (attachment) => addAttachment(draftId, attachment))
  const [error, setError] = useState<string | null>(null)
  const { cancellationError } = uploads

  // An id that is not among the attachments belongs to a file that only the draft holds, so
  // dropping it from the draft is enough and nothing has to be deleted elsewhere.
  const remove = async (id: string) => {
    setError(null)
    const attachment = attachments.find(({ attachmentId }) => attachmentId === id)
    if (!attachment) {
      updateDraft(draftId, { files: files.filter((file) => idOf(file) !== id) })
      return
    }
    // The entry leaves the draft before the deletion is awaited, so it disappears at once. If the
    // deletion fails, it does not come back; only the error is shown.
    updateDraft(draftId, { attachments: attachments.filter((other) => other !== attachment) })
    try {
      await deleteAttachment(attachment)
    } catch (failure) {
      setError(t('composer.removeFileFailed', { name: attachment.name, error: formatError(failure) }))
    }
  }

  return {
    /** Whole, and ready to be sent. */
    attached: listFiles({ attachments, files }),
    uploads,
    /** The message would leave without its files. */
    areOnTheirWay: uploads.hasPendingUploads || uploads.restoringUploads,
    errors: [error, cancellationError && t('composer.cancelFileFailed', cancellationError)],
    clearError: () => setError(null),
    remove: (id: string) => void remove(id),
    attach(given: readonly File[]) {
      // Only the first file above the limit is named, and the others are still taken. Of three
      // files with the second too large, the first and third are attached. A file of exactly the
      // limit fits.
      const tooLarge = given.find(({ size }) => size > MAX_ATTACHMENT_BYTES)
      const mb = MAX_ATTACHMENT_BYTES / 1024 ** 2
      setError(tooLarge ? t('composer.fileTooLarge', { name: tooLarge.name, mb }) : null)
      const fitting = given.filter(({ size }) => size <= MAX_ATTACHMENT_BYTES)
      // The draft is read anew here because `files` dates from the last render: a second batch
      // before the next render would otherwise replace the first.
      if (isSession) uploads.addFiles(fitting)
      else updateDraft(draftId, { files: [...readDraft(draftId).files, ...fitting] })
    },
  }
}

export function listFiles({ attachments = [], files = [] }: Pick<Prompt, 'attachments' | 'files'>) {
  return [
    ...attachments.map(({ attachmentId: id, name, sizeBytes }) => ({ id, name, sizeBytes })),
    ...files.map((file) => ({ id: idOf(file), name: file.name, sizeBytes: file.size })),
  ]
}

/** Tells files apart that have the same name. */
const ids = new WeakMap<File, string>()
let lastId = 0
/**
 * The same `File` object keeps its id for as long as it lives, while two objects get different
 * ones even with equal names: `file-1`, then `file-2`. The weak map does not keep a removed file
 * in memory.
 */
function idOf(file: File): string {
  const id = ids.get(file) ?? `file-${(lastId += 1)}`
  ids.set(file, id)
  return id
}
