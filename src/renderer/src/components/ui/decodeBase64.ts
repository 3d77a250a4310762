export function decodeBase64(base64: string): Uint8Array<ArrayBuffer> {
  // Browsers of 2025 may lack it. The other way takes twenty times as long.
  const { fromBase64 } = Uint8Array as { fromBase64?(text: string): Uint8Array<ArrayBuffer> }
  return fromBase64?.(base64) ?? Uint8Array.from(atob(base64), (character) => character.charCodeAt(0))
}
