import { type AttachmentRef, type AttachmentReference, formatError } from '@loomdesk/engine-shared/browser'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { i18n } from '../../i18n/index.ts'
import { invoke, Refusal } from '../../ipc/index.ts'
import { getRendererDeviceId, newId, pushToast, readStoredJson, writeStorage } from '../../store/index.ts'
import { recheckActiveOrganization } from '../account/index.ts'
import { attachFile, promoteAttachments } from '../attachments/index.ts'
import { runOf } from './useLiveRun.ts'
import { recordPrompt } from './promptHistory.ts'
import { returnToDraft, type Prompt } from './sessionDrafts.ts'

/** "steer" gives a message to the running turn, "queue" keeps it until the turn has ended. */
export type Delivery = 'steer' | 'queue'

interface Message extends Prompt {
  delivery?: Delivery
  /** Has to succeed before the agent gets the message. */
  prepare?(): Promise<void>
}

type Recipient = Pick<SessionSummary, 'id' | 'title'>

/**
 * Sends what has just left the session's draft, and shows it in the conversation at once. Never fails: a message that was
 * not accepted goes back to the draft with the reason, and the person is told. Answers whether it was accepted.
 */
export function sendMessage(session: Recipient, message: Message): Promise<boolean> {
  const { text, delivery, files = [], prepare } = message
  const images = message.images.length > 0 ? [...message.images] : undefined
  const attachments = message.attachments?.length ? [...message.attachments] : undefined
  const clientMessageId = newId()
  // A window that believes itself offline finds out here that it is not.
  void recheckActiveOrganization()
  // Images and files are too large for the browser's storage, and without them it would be another message.
  const isWhole = !images && files.length === 0
  const stored = { text, attachments, ...(isWhole && { clientMessageId, delivery }) }
  return whileUnderWay(session, message, stored, async () => {
    const shown = [...(attachments ?? []), ...files.map(describeFile)]
    await runOf(session.id).whileSending({ clientMessageId, text, images, attachments: shown }, async () => {
      await prepare?.()
      const context = { sessionId: session.id, deviceId: getRendererDeviceId() }
      const uploaded = await Promise.all(files.map((file) => attachFile(file, context)))
      await deliver(session.id, {
        ...stored,
        images,
        attachments: [...(attachments ?? []), ...uploaded],
        clientMessageId,
        delivery,
      })
    })
    recordPrompt(session.id, text)
  })
}

/** The main process keeps attachments for good once they are sent. */
async function deliver(sessionId: string, { attachments, ...message }: StoredMessage & { images?: string[] }) {
  const sent = attachments?.length ? { attachments: await promoteAttachments(sessionId, attachments) } : {}
  await invoke('session:send', { sessionId, ...message, ...sent })
}

function describeFile({ name, type: mimeType, size: sizeBytes }: File): AttachmentReference {
  return { attachmentId: '', name, mimeType, sizeBytes }
}

/** Creates a session and sends its first message. If that fails, the message goes back to the draft it has left. */
export async function sendFirstMessage(
  draftId: string,
  prompt: Prompt,
  createSession: () => Promise<{ session: Recipient; prepare?(): Promise<void> }>,
): Promise<void> {
  let sending: Promise<boolean> | undefined
  await whileUnderWay({ id: draftId, title: '' }, prompt, { text: prompt.text }, async () => {
    const { session, prepare } = await createSession()
    sending = sendMessage(session, { ...prompt, prepare })
  })
  await sending
}

/** Finishes what the page could not before it was reloaded: sends it again, or gives it back to the draft. */
export function resumeSending(session: Recipient): void {
  if (underWay.has(session.id)) return
  const stored = readStoredJson(keyOf(session.id))
  const left = Array.isArray(stored) ? (stored as StoredMessage[]) : []
  writeStorage(keyOf(session.id), null)
  const returned = left.filter(({ clientMessageId }) => !clientMessageId)
  if (returned.length > 0) {
    returnToDraft(session.id, {
      text: returned.map(({ text }) => text).join('\n\n'),
      images: [],
      attachments: returned.flatMap(({ attachments = [] }) => attachments),
    })
  }
  for (const message of left) {
    if (!message.clientMessageId) continue
    // The message may have been answered long ago, so it is not shown before the main process reports it.
    const { text, attachments } = message
    void whileUnderWay(session, { text, images: [], attachments }, message, () => deliver(session.id, message))
  }
}

/** With its id, a message can be sent again: the main process accepts it once. */
interface StoredMessage {
  text: string
  attachments?: AttachmentRef[]
  clientMessageId?: string
  delivery?: Delivery
}

/** Messages that the main process may not have yet, by the draft that they left. */
const underWay = new Map<string, readonly StoredMessage[]>()

async function whileUnderWay(
  { id, title }: Recipient,
  prompt: Prompt,
  stored: StoredMessage,
  send: () => Promise<void>,
): Promise<boolean> {
  let isAccepted = true
  setUnderWay(id, [...(underWay.get(id) ?? []), stored])
  try {
    await send()
  } catch (error) {
    isAccepted = false
    // A person has stopped it, and needs no message about that.
    const wasStopped = error instanceof Refusal && error.code === 'sessionRefusal.stopped'
    const reason = wasStopped ? null : formatError(error)
    returnToDraft(id, prompt, reason)
    // By now the person may be looking at another session.
    if (reason) pushToast({ title: i18n.t('chat.sendFailed'), description: title ? `${title}: ${reason}` : reason })
  }
  const others = (underWay.get(id) ?? []).filter((other) => other !== stored)
  setUnderWay(id, others)
  return isAccepted
}

function setUnderWay(draftId: string, messages: readonly StoredMessage[]): void {
  if (messages.length > 0) underWay.set(draftId, messages)
  else underWay.delete(draftId)
  writeStorage(keyOf(draftId), messages.length > 0 ? JSON.stringify(messages) : null)
}

function keyOf(draftId: string): string {
  return `loomdesk.sending.${getRendererDeviceId()}.${draftId}`
}
