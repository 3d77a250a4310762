/** Shows which lines of a text changed, place by place: behind an added line, all count as changed. */
export function createLineDiff(oldText: string, newText: string, maxLines: number): string {
  const oldLines = oldText.split('\n')
  const newLines = newText.split('\n')
  const changed: string[] = []
  let isTruncated = false
  for (let index = 0; index < Math.max(oldLines.length, newLines.length) && !isTruncated; index++) {
    isTruncated = changed.length >= maxLines
    const [oldLine, newLine] = [oldLines[index], newLines[index]]
    if (isTruncated || oldLine === newLine) continue
    if (oldLine !== undefined) changed.push(`-${index + 1}: ${oldLine}`)
    if (newLine !== undefined && changed.length < maxLines) changed.push(`+${index + 1}: ${newLine}`)
  }
  return ['```diff', ...changed, ...(isTruncated ? ['... diff truncated ...'] : []), '```'].join('\n')
}
