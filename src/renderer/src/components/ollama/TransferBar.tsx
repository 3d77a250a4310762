import { X } from 'lucide-react'
import { formatModelSize } from '../../i18n/format.ts'
import { IconButton, Progress, type ProgressProps } from '../ui/index.ts'

interface TransferBarProps extends Pick<ProgressProps, 'tone'> {
  model: string
  percent: number
  completedBytes: number
  totalBytes: number
  /** What happens right now. */
  phase: string
  /** How long it will take, where that is known. */
  rest?: string
  cancelLabel: string
  /** Absent once it has ended. */
  onCancel?(): void
}

/** How far a model is on its way. */
export function TransferBar(props: TransferBarProps) {
  const { model, percent, completedBytes, totalBytes, phase, rest, tone, cancelLabel, onCancel } = props
  const sizes = totalBytes > 0 && `${formatModelSize(completedBytes)} / ${formatModelSize(totalBytes)}`
  return (
    <>
      <div className="flex min-h-control items-center gap-2 tabular-nums">
        <Progress label={model} value={percent} total={100} tone={tone} />
        <span className="w-10 shrink-0 text-right">{percent}%</span>
        {onCancel && <IconButton icon={X} size="sm" label={cancelLabel} onClick={onCancel} />}
      </div>
      <p className="text-secondary text-muted tabular-nums">{[phase, sizes, rest].filter(Boolean).join(' · ')}</p>
    </>
  )
}
