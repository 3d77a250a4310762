import type { ChangedFile } from '../chat/workResult.ts'

type Counts = Pick<ChangedFile, 'additions' | 'deletions'>

/** How many lines a file has gained and lost: "+3 −1". */
export function ChangeCounts(counts: Counts) {
  return (
    <span className="flex shrink-0 gap-1 text-secondary tabular-nums">
      {listCounts(counts).map((count) => (
        <span key={count} className={count.startsWith('+') ? 'text-success' : 'text-error'}>
          {count}
        </span>
      ))}
    </span>
  )
}

/** A new file has lost nothing, and a red zero would look as if it had. */
export function listCounts({ additions, deletions }: Counts): string[] {
  return [...(additions > 0 || deletions === 0 ? [`+${additions}`] : []), ...(deletions > 0 ? [`−${deletions}`] : [])]
}
