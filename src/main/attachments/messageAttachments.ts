import type { AttachmentStore } from '@loomdesk/engine-core/artifacts'
import { type AttachmentRef, isPicture } from '@loomdesk/engine-shared'
import type { ChannelRequest } from '@loomdesk/ipc'

export type MessageAttachments = ReturnType<typeof createMessageAttachments>

/** The owner of the pictures that people paste into messages. */
const INLINE_ATTACHMENT_DEVICE = 'inline'

/** The part of the attachments in messages to agents. */
export function createMessageAttachments(store: AttachmentStore) {
  return {
    /** Finds what a message takes along. Models get the pictures at once, as data URLs. */
    async read({ sessionId, attachments = [] }: Pick<ChannelRequest<'session:send'>, 'attachments' | 'sessionId'>) {
      const refs: AttachmentRef[] = []
      const pictures: string[] = []
      for (const { attachmentId, deviceId, ...attachment } of attachments) {
        if (attachment.sessionId !== sessionId) throw new Error('Attachment session ownership mismatch')
        const ref = await store.readOwned(sessionId, deviceId, attachmentId)
        refs.push(ref)
        if (isPicture(ref)) pictures.push((await store.readOwnedDataUrl(sessionId, deviceId, attachmentId)).dataUrl)
      }
      return { refs, pictures }
    },

    /** Keeps pasted pictures, so that the agent finds them when its conversation has been summed up. */
    async keepPasted(sessionId: string, images: readonly string[]): Promise<AttachmentRef[]> {
      const kept = await Promise.all(
        images.map(async (image) => {
          const comma = image.indexOf(',')
          const declaredMime = /^data:([^;,]+);base64$/.exec(image.slice(0, comma))?.[1]
          if (declaredMime === undefined) return []
          try {
            const owner = { sessionId, deviceId: INLINE_ATTACHMENT_DEVICE }
            const content = Buffer.from(image.slice(comma + 1), 'base64')
            const { attachmentId } = await store.stage({ ...owner, declaredMime, content })
            return await store.promote(sessionId, owner.deviceId, [attachmentId])
          } catch {
            // The message has the picture anyway.
            return []
          }
        }),
      )
      return kept.flat()
    },
  }
}
