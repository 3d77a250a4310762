import { useTranslation } from '../../i18n/index.ts'
import { cn } from './cn.ts'

const edges = { sm: 16, md: 24, lg: 32 }

export interface LoomMarkProps {
  size?: keyof typeof edges
  /** Lets the whole mark beat. */
  animated?: boolean
  className?: string
}

/** The product's mark in the current text colour: a prompt's chevron, its cursor and a spark. */
export function LoomMark({ size = 'md', animated = false, className }: LoomMarkProps) {
  return (
    <svg
      viewBox="0 0 24 24"
      width={edges[size]}
      height={edges[size]}
      fill="none"
      aria-hidden
      className={cn('shrink-0', animated && 'animate-loom-beat', className)}
    >
      <title>loomdesk</title>
      <path d="m4 6 6 6-6 6" stroke="currentColor" strokeWidth="2.25" strokeLinecap="round" strokeLinejoin="round" />
      <path d="M13 18h7" stroke="currentColor" strokeWidth="2.25" strokeLinecap="round" />
      <circle cx="17.5" cy="7" r="2" fill="currentColor" />
    </svg>
  )
}

/** Says that something is on its way. */
export function Spinner({
  size = 'md',
  label,
  className,
}: Pick<LoomMarkProps, 'size' | 'className'> & { label?: string }) {
  const { t } = useTranslation()
  return (
    <output aria-label={label ?? t('common.loading')} className={cn('inline-flex text-accent', className)}>
      <LoomMark size={size} animated />
    </output>
  )
}
