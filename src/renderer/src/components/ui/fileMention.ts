/** Reads how a conversation names a file, such as "src/cart.ts:12" or, in a link, "src/cart.ts#L12". */
export function readFileMention(text: string): { name: string; line?: number } {
  const [, name = text, line] = /^(.+?)(?:(?::|#L)(\d+)(?:\D.*)?)?$/.exec(text) ?? []
  return { name, ...(line && { line: Number(line) }) }
}
