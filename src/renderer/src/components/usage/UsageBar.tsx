import { cn } from '../ui/index.ts'
import { orbLevel } from './usageLevel.ts'

const fills = { unknown: 'bg-subtle', ok: 'bg-success', warn: 'bg-warning', critical: 'bg-error' }

interface UsageBarProps {
  percent: number
  /** Where something happens that makes room again, so that a full bar is no alarm. */
  mark?: number
}

/** How full a limit is. The figure itself stands beside it. */
export function UsageBar({ percent, mark }: UsageBarProps) {
  return (
    <div aria-hidden className="relative h-1 overflow-hidden rounded-full bg-fg/12">
      {mark !== undefined && <div className="absolute inset-y-0 w-0.5 bg-fg" style={{ left: `${mark}%` }} />}
      <div
        className={cn('h-full rounded-full', fills[mark === undefined ? orbLevel(percent) : 'unknown'])}
        // An empty one shows a sliver, so that it is seen to be a bar.
        style={{ width: `${Math.min(100, Math.max(2, percent))}%` }}
      />
    </div>
  )
}
