import { cn } from '../ui/index.ts'
import { orbLevel } from './usageLevel.ts'

const fills = { unknown: 'bg-subtle', ok: 'bg-success', warn: 'bg-warning', critical: 'bg-error' }

/** How full a limit is. The figure itself stands beside it. */
export function UsageBar({ percent }: { percent: number }) {
  return (
    <div aria-hidden className="h-1 overflow-hidden rounded-full bg-fg/12">
      <div
        className={cn('h-full rounded-full', fills[orbLevel(percent)])}
        // An empty one shows a sliver, so that it is seen to be a bar.
        style={{ width: `${Math.min(100, Math.max(2, percent))}%` }}
      />
    </div>
  )
}
