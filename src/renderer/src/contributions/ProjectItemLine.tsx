import type { LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { EditableTitle, Icon } from '../components/ui/index.ts'
import { SidebarLine } from '../components/ui/SidebarLine.tsx'
import type { ListedItem, ProjectItemLineState } from './projectItems.ts'

interface ProjectItemLineProps extends ProjectItemLineState<ListedItem> {
  icon: LucideIcon
  /** What its title is the title of. */
  label: string
  /** Stands behind the title. */
  note?: ReactNode
  /** What the pointer reads. */
  describe?(): string
  /** Drawn when the menu opens. */
  menu: ReactNode
}

/** A line of the sidebar for something of a project. */
export function ProjectItemLine(props: ProjectItemLineProps) {
  const { projectId, item, rowKey, isSelected, isTabStop, actions, icon, label, note, describe, menu } = props
  return (
    <SidebarLine
      rowKey={rowKey}
      isTabStop={isTabStop}
      describe={describe ?? (() => '')}
      name={item.title}
      menu={menu}
      className="mx-2"
    >
      <EditableTitle
        title={item.title}
        label={label}
        aria-current={isSelected && 'page'}
        adornment={<Icon icon={icon} className="text-subtle" />}
        note={note}
        onActivate={() => actions.open(projectId, item.id)}
        onRename={(title) => actions.rename(projectId, item.id, title)}
        className="pl-14 pointer-coarse:pr-11 group-hover/line:pr-7 group-has-focus-visible/line:pr-7 group-has-data-[state=open]/line:pr-7"
      />
    </SidebarLine>
  )
}
