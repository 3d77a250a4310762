const office = 'application/vnd.openxmlformats-officedocument'

/** The kinds of files that sessions keep, with the extensions that their files get. */
const extensions: ReadonlyMap<string, string> = new Map([
  ['text/plain', 'txt'],
  ['text/markdown', 'md'],
  ['application/json', 'json'],
  ['application/pdf', 'pdf'],
  ['application/zip', 'zip'],
  ['application/octet-stream', 'bin'],
  ['image/png', 'png'],
  ['image/jpeg', 'jpg'],
  ['image/gif', 'gif'],
  ['image/webp', 'webp'],
  ['image/svg+xml', 'svg'],
  [`${office}.wordprocessingml.document`, 'docx'],
  [`${office}.spreadsheetml.sheet`, 'xlsx'],
  [`${office}.presentationml.presentation`, 'pptx'],
])

/** Answers nothing for a type that is not kept. Every kind of text is, such as "text/x-python". */
export function findExtension(mimeType: string): string | undefined {
  return extensions.get(mimeType) ?? (/^text\/[\w.+-]+$/.test(mimeType) ? 'txt' : undefined)
}

export function isText(mimeType: string): boolean {
  return mimeType.startsWith('text/') || mimeType === 'application/json' || mimeType === 'image/svg+xml'
}
