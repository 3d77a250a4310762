import type { ProjectProperties } from '@loomdesk/ipc/areas/workspace'
import { FolderKanban } from 'lucide-react'
import { lazyPiece } from '../../contributions/index.ts'
import { cn, Icon } from '../ui/index.ts'

const usual = <Icon icon={FolderKanban} />

interface ProjectIconProps extends ProjectProperties {
  /** Shown as a dot. Its name has to be told elsewhere. */
  phase?: string
}

const PHASE_COLORS: Partial<Record<string, string>> = {
  idea: 'bg-muted',
  analysis: 'bg-warning',
  plan: 'bg-warning',
  development: 'bg-accent',
  done: 'bg-success',
}

/** The mark of a project, as the person has chosen it, and how far it is. */
export function ProjectIcon({ color, icon, phase }: ProjectIconProps) {
  return (
    <span style={{ color }} className="relative flex shrink-0 text-subtle">
      {icon ? <ChosenIcon id={icon} /> : usual}
      {phase !== undefined && <PhaseDot phase={phase} className="absolute -right-0.5 -bottom-0.5" />}
    </span>
  )
}

/** How far a project is. It says nothing by itself. */
export function PhaseDot({ phase, className }: { phase: string; className?: string }) {
  return (
    <span
      aria-hidden
      className={cn('inline-block size-1.5 shrink-0 rounded-full', PHASE_COLORS[phase] ?? 'bg-muted', className)}
    />
  )
}

// Most projects have none of them, so they do not come with the page.
const ChosenIcon = lazyPiece(async () => {
  const { PROJECT_ICONS } = await import('./projectIcons.ts')
  return ({ id }: { id: string }) => (
    <Icon icon={PROJECT_ICONS.find((option) => option.id === id)?.icon ?? FolderKanban} />
  )
}, usual)
