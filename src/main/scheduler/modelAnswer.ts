import { isRecord, parseJson } from '@loomdesk/engine-shared'

/** The first JSON object in an answer, which may stand in prose or in a fenced block. */
export function findJsonObject(answer: string): Record<string, unknown> | undefined {
  for (let start = answer.indexOf('{'); start !== -1; start = answer.indexOf('{', start + 1)) {
    const value = parseJson(sliceJsonObject(answer, start) ?? '')
    if (isRecord(value)) return value
  }
  return undefined
}

/** Cuts out a text from a brace to the one that closes it. Nothing when the text ends before. */
export function sliceJsonObject(text: string, start: number): string | undefined {
  let depth = 0
  // A string counts as a whole, as do the quotes that it escapes.
  for (const { 0: token, index } of text.slice(start).matchAll(/"(?:\\[^]|[^"\\])*(?:"|$)|[{}]/g)) {
    if (token === '{') depth++
    if (token === '}' && --depth === 0) return text.slice(start, start + index + 1)
  }
  return undefined
}
