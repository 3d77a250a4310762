import {
  CircleAlert,
  CircleCheck,
  CircleDashed,
  CircleDot,
  CircleSlash,
  TriangleAlert,
  type LucideIcon,
} from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { Button } from './Button.tsx'
import { cn } from './cn.ts'
import { Icon } from './Icon.tsx'
import { toneText, type Tone } from './tone.ts'
import { Tooltip } from './Tooltip.tsx'

const pillTones: Record<Tone, string> = {
  neutral: 'bg-fg/6 text-muted',
  accent: 'bg-accent/10 text-accent',
  success: 'bg-success/10 text-success',
  warning: 'bg-warning/10 text-warning',
  error: 'bg-error/10 text-error',
}

/** A state in a word. Plain facts are plain text. */
export function Pill({ tone = 'neutral', className, ...rest }: ComponentProps<'span'> & { tone?: Tone }) {
  return (
    <span
      className={cn(
        'inline-flex h-5 shrink-0 items-center gap-1 rounded-control px-1.5 text-meta font-medium whitespace-nowrap',
        pillTones[tone],
        className,
      )}
      {...rest}
    />
  )
}

const marks: Record<Tone, LucideIcon> = {
  neutral: CircleDashed,
  accent: CircleDot,
  success: CircleCheck,
  warning: TriangleAlert,
  error: CircleAlert,
}

export interface StatusMarkProps {
  tone: Tone
  /** The state in words: its accessible name and its tooltip. */
  label: string
  /** Another shape than the tone's own. */
  icon?: LucideIcon
  className?: string
}

/** A state in the room of an icon: each has a shape of its own besides its colour. */
export function StatusMark({ tone, label, icon = marks[tone], className }: StatusMarkProps) {
  return (
    <Tooltip content={label}>
      <span className={cn('inline-flex shrink-0', toneText[tone], className)}>
        <Icon icon={icon} size="sm" label={label} />
      </span>
    </Tooltip>
  )
}

export type TaskStatus = 'pending' | 'in_progress' | 'done' | 'blocked' | 'dropped'

const taskStatuses: Record<TaskStatus, { tone: Tone; icon: LucideIcon }> = {
  pending: { tone: 'neutral', icon: CircleDashed },
  in_progress: { tone: 'accent', icon: CircleDot },
  done: { tone: 'success', icon: CircleCheck },
  blocked: { tone: 'error', icon: CircleAlert },
  dropped: { tone: 'neutral', icon: CircleSlash },
}

export function TaskStatusIcon({ status, className }: { status: TaskStatus; className?: string }) {
  const { t } = useTranslation()
  return <StatusMark {...taskStatuses[status]} label={t(`plan.status.${status}`)} className={className} />
}

export function TaskStatusPill({ status, className }: { status: TaskStatus; className?: string }) {
  const { t } = useTranslation()
  return (
    <Pill tone={taskStatuses[status].tone} className={className}>
      {t(`plan.status.${status}`)}
    </Pill>
  )
}

const bars = { accent: 'bg-accent', success: 'bg-success', warning: 'bg-warning', error: 'bg-error' }

export interface ProgressProps {
  value: number
  /** Zero while nothing is known yet: the bar is then empty. */
  total: number
  label: string
  tone?: keyof typeof bars
  className?: string
}

export function Progress({ value, total, label, tone = 'accent', className }: ProgressProps) {
  const max = Math.max(total, 0)
  const now = Math.min(Math.max(value, 0), max)
  return (
    <div
      // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- the browser's own bar takes no total of zero
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={max}
      aria-valuenow={now}
      className={cn('h-1 w-full overflow-hidden rounded-full bg-fg/12', className)}
    >
      <div
        className={cn('h-full rounded-full transition-[width]', bars[tone])}
        style={{ width: `${max > 0 ? (now / max) * 100 : 0}%` }}
      />
    </div>
  )
}

/** Holds the place of what is being read: give it that thing's size. */
export function Skeleton({ className }: { className?: string }) {
  return <div aria-hidden className={cn('h-4 rounded-control bg-fg/8', className)} />
}

export interface EmptyStateProps {
  title: string
  description?: ReactNode
  /** The one thing to do from here. */
  action?: ReactNode
  className?: string
}

export function EmptyState({ title, description, action, className }: EmptyStateProps) {
  return (
    <div className={cn('flex flex-col items-start gap-1 p-4', className)}>
      <p className="font-medium">{title}</p>
      {description && <p className="max-w-prose text-pretty text-muted">{description}</p>}
      {action && <div className="mt-3 flex gap-2">{action}</div>}
    </div>
  )
}

export interface InlineErrorProps {
  /** What failed, as a sentence, with what to do about it. */
  children: ReactNode
  /** Small buttons. */
  action?: ReactNode
  /** Offers to try again. */
  onRetry?: () => unknown
  className?: string
}

/** A failure at the place where it happened. */
export function InlineError({ children, action, onRetry, className }: InlineErrorProps) {
  const { t } = useTranslation()
  return (
    <div role="alert" className={cn('flex items-start gap-2', (action || onRetry) && 'flex-wrap', className)}>
      <Icon icon={CircleAlert} className="mt-0.5 text-error" />
      <div className="min-w-0 grow basis-60 text-pretty wrap-anywhere">{children}</div>
      {action}
      {onRetry && (
        <Button size="sm" variant="secondary" onClick={() => void onRetry()}>
          {t('common.retry')}
        </Button>
      )}
    </div>
  )
}

const lineBorders: Record<Tone, string> = {
  neutral: 'border-border',
  accent: 'border-accent/50',
  success: 'border-success/50',
  warning: 'border-warning/50',
  error: 'border-error/50',
}

export interface NoticeLineProps {
  /** A short sentence. */
  children: ReactNode
  /** Small buttons. */
  action?: ReactNode
  tone?: Tone
}

/** One thing that the person may want to know of or do, in a line of its own. */
export function NoticeLine({ children, action, tone = 'neutral' }: NoticeLineProps) {
  return (
    <div
      className={cn(
        'flex animate-fade items-center justify-between gap-3 rounded-block border bg-surface py-1.5 pr-1.5 pl-3',
        lineBorders[tone],
      )}
    >
      <span className="min-w-0 truncate">{children}</span>
      <span className="flex shrink-0 items-center gap-1">{action}</span>
    </div>
  )
}
