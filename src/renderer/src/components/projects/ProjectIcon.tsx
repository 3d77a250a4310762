import type { ProjectProperties } from '@loomdesk/ipc/areas/workspace'
import { FolderKanban } from 'lucide-react'
import { lazyPiece } from '../../contributions/index.ts'
import { Icon } from '../ui/index.ts'

const usual = <Icon icon={FolderKanban} />

/** The mark of a project, as the person has chosen it. */
export function ProjectIcon({ color, icon }: ProjectProperties) {
  return (
    <span style={{ color }} className="flex shrink-0 text-subtle">
      {icon ? <ChosenIcon id={icon} /> : usual}
    </span>
  )
}

// Most projects have none of them, so they do not come with the page.
const ChosenIcon = lazyPiece(async () => {
  const { PROJECT_ICONS } = await import('./projectIcons.ts')
  return ({ id }: { id: string }) => (
    <Icon icon={PROJECT_ICONS.find((option) => option.id === id)?.icon ?? FolderKanban} />
  )
}, usual)
