export function decodeBase64(base64: string): Uint8Array<ArrayBuffer> {
  // Browsers of 2025 may lack it. The other way takes twenty times as long.
  const { fromBase64 } = Uint8Array as { fromBase64?(text: string): Uint8Array<ArrayBuffer> }
  return fromBase64?.(base64) ?? Uint8Array.from(atob(base64), (character) => character.charCodeAt(0))
}

export async function encodeBase64(bytes: Uint8Array<ArrayBuffer> & { toBase64?(): string }): Promise<string> {
  // Browsers of 2025 may lack it. The other way takes twenty times as long.
  if (bytes.toBase64) return bytes.toBase64()
  const url = await readAsDataUrl(new Blob([bytes]))
  return url.slice(url.indexOf(',') + 1)
}

export function readAsDataUrl(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.addEventListener('load', () => resolve(reader.result as string))
    reader.addEventListener('error', () => reject(reader.error!))
    reader.readAsDataURL(blob)
  })
}
