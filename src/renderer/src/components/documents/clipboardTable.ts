/** Writes cells as spreadsheets exchange them over the clipboard. */
export function writeTable(rows: readonly (readonly string[])[]): string {
  return rows.map((cells) => cells.map(quote).join('\t')).join('\n')
}

export function readTable(text: string): string[][] {
  const rows: string[][] = [[]]
  // Cells with a tab or a line break stand in quotes, which are doubled within.
  for (const [, quoted, plain = '', end] of text.matchAll(
    /(?:"([^"]*(?:""[^"]*)*)"(?=[\t\r\n]|$)|([^\t\r\n]*))(\t|\r?\n|$)/g,
  )) {
    rows.at(-1)!.push(quoted?.replaceAll('""', '"') ?? plain)
    if (end === '') break
    if (end !== '\t') rows.push([])
  }
  // Most programs end the last line, too.
  if (rows.length > 1 && rows.at(-1)!.join('') === '') rows.pop()
  return rows
}

const quote = (text: string) => (/[\t\r\n"]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text)
