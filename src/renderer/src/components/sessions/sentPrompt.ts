import {
  type AttachmentReference,
  type ContentBlock,
  isPicture,
  parseAttachmentContext,
  type ProviderMessage,
} from '@loomdesk/engine-shared/browser'
import { i18n } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { getRendererDeviceId, tellFailure } from '../../store/index.ts'
import { isInternalEngineMessage } from './internalMessages.ts'
import { addAttachment, moveToSessionComposer } from './sessionDrafts.ts'

export interface SentPrompt {
  text: string
  /** Data URLs. */
  images: string[]
  attachments: readonly AttachmentReference[]
}

/** The kinds of what the application has written in a person's place. */
const ofApplication: ReadonlySet<unknown> = new Set(['application', 'session_handoff'])

/** What a person has sent, of a message as it is stored. Nothing for what the application has written. */
export function readSentPrompt({ role, content, metadata }: ProviderMessage): SentPrompt | undefined {
  if (role !== 'user' || metadata?.internal || ofApplication.has(metadata?.kind)) return undefined
  const blocks: readonly ContentBlock[] = typeof content === 'string' ? [{ type: 'text', text: content }] : content
  if (blocks.length > 0 && blocks.every(({ type }) => type === 'tool_result')) return undefined
  const prompt = blocks.flatMap((block) => (block.type === 'text' ? [block.text] : [])).join('\n\n')
  if (isInternalEngineMessage(prompt)) return undefined
  const images = blocks.flatMap((block) =>
    block.type === 'image' ? [`data:${block.mediaType};base64,${block.data}`] : [],
  )
  return { text: prompt, attachments: [], ...parseAttachmentContext(prompt), images }
}

/** Puts a message that has left the conversation back into the composer, with all that was sent with it. */
export async function returnToComposer(sessionId: string, message: ProviderMessage | undefined): Promise<void> {
  const sent = message && readSentPrompt(message)
  if (!sent) return
  const { text, images } = sent
  moveToSessionComposer(sessionId, text, { images })
  // Images were put into the composer above.
  const attachmentIds = sent.attachments.flatMap((file) => (isPicture(file) ? [] : file.attachmentId))
  if (attachmentIds.length === 0) return
  await tellFailure(attachAgain(sessionId, attachmentIds), i18n.t('sentPrompt.filesMissing'))
}

async function attachAgain(sessionId: string, attachmentIds: string[]): Promise<void> {
  const input = { sessionId, deviceId: getRendererDeviceId(), attachmentIds }
  for (const attachment of await invoke('attachment:promote', input)) addAttachment(sessionId, attachment)
}
