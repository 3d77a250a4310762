import { invoke } from '../../ipc/index.ts'
import { decodeBase64 } from '../ui/base64.ts'

/** Hands every program what the page in view has copied: text with its formatting, or a picture. */
export async function copyFromPage(sessionId: string): Promise<void> {
  const { text, html, pngBase64 } = await invoke('browser:readCopied', { sessionId })
  const forms = {
    ...(text && { 'text/plain': new Blob([text], { type: 'text/plain' }) }),
    ...(html && { 'text/html': new Blob([html], { type: 'text/html' }) }),
    ...(pngBase64 && { 'image/png': new Blob([decodeBase64(pngBase64)], { type: 'image/png' }) }),
  }
  if (Object.keys(forms).length > 0) await navigator.clipboard.write([new ClipboardItem(forms)])
}
