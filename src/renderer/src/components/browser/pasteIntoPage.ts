import { invoke } from '../../ipc/index.ts'

/** Hands the page in view what the person has copied in any program: text with its formatting, or a picture. */
export async function pasteIntoPage(sessionId: string, copied: DataTransfer): Promise<void> {
  const text = copied.getData('text/plain')
  const html = copied.getData('text/html')
  // Spreadsheets copy a picture of their cells as well.
  const picture = text ? undefined : Array.from(copied.files).find(({ type }) => type.startsWith('image/'))
  if (!text && !html && !picture) return
  await invoke('browser:paste', { sessionId, text, html, pngBase64: picture && (await readAsPng(picture)) })
}

/** Clipboards hold pictures in no other form. */
async function readAsPng(file: File): Promise<string> {
  const picture = await createImageBitmap(file)
  const canvas = document.createElement('canvas')
  canvas.width = picture.width
  canvas.height = picture.height
  canvas.getContext('2d')!.drawImage(picture, 0, 0)
  picture.close()
  return canvas.toDataURL('image/png').replace('data:image/png;base64,', '')
}
