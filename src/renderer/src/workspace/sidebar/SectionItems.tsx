import { Check, FolderTree, Plus } from 'lucide-react'
import {
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
} from '../../components/ui/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import type { Arrangement } from './useArrangement.ts'

interface SectionItemsProps {
  /** The id of a session or a project. */
  id: string
  arrangement: Arrangement
  /** Makes a section of the person's own, with this in it. */
  onNewSection(id: string): void
}

/** Puts something into one of the person's own sections, or takes it out again. */
export function SectionItems({ id, arrangement, onNewSection }: SectionItemsProps) {
  const { t } = useTranslation()
  const { sections, assigned, toggleSection } = arrangement
  return (
    <DropdownMenuSub>
      <DropdownMenuSubTrigger icon={FolderTree}>{t('sidebar.section')}</DropdownMenuSubTrigger>
      <DropdownMenuSubContent>
        {sections.map((section) => (
          <DropdownMenuItem
            key={section.id}
            icon={assigned[id] === section.id ? Check : undefined}
            onSelect={() => toggleSection(id, section.id)}
          >
            {section.name}
          </DropdownMenuItem>
        ))}
        {sections.length > 0 && <DropdownMenuSeparator />}
        <DropdownMenuItem asks icon={Plus} onSelect={() => onNewSection(id)}>
          {t('sidebar.newSection')}
        </DropdownMenuItem>
      </DropdownMenuSubContent>
    </DropdownMenuSub>
  )
}
