import { getRendererDeviceId, readStoredJson, writeStorage } from '../../store/index.ts'
import { readDraft, updateDraft } from './sessionDrafts.ts'

export interface Prompt {
  text: string
  images: readonly string[]
}

/** Prompts on their way, by the draft that they left. */
const underWay = new Map<string, readonly Prompt[]>()

/**
 * Sends a prompt that has just left the draft. When that fails it goes back there, before what was written meanwhile, and
 * so does its text when the page is closed before the answer.
 */
export async function deliverPrompt<T>(draftId: string, prompt: Prompt, send: () => Promise<T>): Promise<T> {
  setUnderWay(draftId, [...(underWay.get(draftId) ?? []), prompt])
  try {
    return await send()
  } catch (error) {
    returnToDraft(draftId, prompt)
    throw error
  } finally {
    setUnderWay(
      draftId,
      (underWay.get(draftId) ?? []).filter((other) => other !== prompt),
    )
  }
}

/** Gives back what an earlier life of the page could not finish sending. */
export function recoverPrompts(draftId: string): void {
  if (underWay.has(draftId)) return
  const texts = readStoredJson(keyOf(draftId))
  if (Array.isArray(texts)) returnToDraft(draftId, { text: texts.join('\n\n'), images: [] })
  writeStorage(keyOf(draftId), null)
}

/** The caret stays in what is being written. */
function returnToDraft(draftId: string, { text, images }: Prompt): void {
  const current = readDraft(draftId)
  const before = current.text && text ? `${text}\n\n` : text
  updateDraft(draftId, {
    text: before + current.text,
    images: [...images, ...current.images],
    selectionStart: before.length + current.selectionStart,
    selectionEnd: before.length + current.selectionEnd,
  })
}

function setUnderWay(draftId: string, prompts: readonly Prompt[]): void {
  if (prompts.length > 0) underWay.set(draftId, prompts)
  else underWay.delete(draftId)
  const texts = prompts.flatMap(({ text }) => text || [])
  writeStorage(keyOf(draftId), texts.length > 0 ? JSON.stringify(texts) : null)
}

function keyOf(draftId: string): string {
  return `loomdesk.sending.${getRendererDeviceId()}.${draftId}`
}
