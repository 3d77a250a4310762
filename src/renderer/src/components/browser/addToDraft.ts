import { i18n } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { pushToast } from '../../store/index.ts'
import { MAX_IMAGE_BASE64_BYTES, MAX_TOTAL_MEDIA_BYTES } from '../attachments/mediaLimits.ts'
import { readDraft, updateDraft } from '../sessions/sessionDrafts.ts'

/** Names an element in the message that the person is writing. Agents know it by its reference. */
export function addElement(sessionId: string, { description, ref }: { description: string; ref: string }): void {
  addLine(sessionId, `[${i18n.t('browser.pickedElement')}: ${description} — ${ref}]`)
}

/** Puts a marked page into the message, or only its path where the picture is too large. */
export async function sendMark(sessionId: string, pngBase64: string, url: string | undefined): Promise<void> {
  const { path } = await invoke('browser:saveAnnotation', { sessionId, pngBase64 })
  const image = `data:image/png;base64,${pngBase64}`
  const { images } = readDraft(sessionId)
  const used = images.reduce((sum, { length }) => sum + length, 0)
  if (image.length > MAX_IMAGE_BASE64_BYTES || used + image.length > MAX_TOTAL_MEDIA_BYTES) {
    pushToast({ title: i18n.t('browser.markTooLarge'), description: path })
    addLine(sessionId, path)
    return
  }
  updateDraft(sessionId, { images: [...images, image] })
  addLine(sessionId, `[${i18n.t('browser.markLabel')}${url ? ` (${url})` : ''}]: ${path}`)
}

function addLine(sessionId: string, line: string): void {
  const { text } = readDraft(sessionId)
  updateDraft(sessionId, { text: text ? `${text}\n${line}` : line })
}
