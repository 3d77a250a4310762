import { Plus, X } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { cn, IconButton, ListRow } from '../ui/index.ts'
import type { TerminalTab } from './sessionTerminals.ts'

interface TerminalTabsProps {
  tabs: readonly (Omit<TerminalTab, 'emulator'> & { id: string })[]
  active: string | undefined
  onChoose(id: string): void
  onClose(id: string): void
  onOpen(): void
}

/** The terminals in a row, named after what runs in them. */
export function TerminalTabs({ tabs, active, onChoose, onClose, onOpen }: TerminalTabsProps) {
  const { t } = useTranslation()
  return (
    <div className="flex h-9 shrink-0 items-center gap-1 pr-2 pl-1 pointer-coarse:h-12">
      <ul aria-label={t('terminal.list')} className="flex min-w-0 flex-1 gap-1 overflow-x-auto">
        {tabs.map(({ id, program = t('workspace.terminal'), hasEnded }) => {
          const isActive = id === active
          return (
            <li key={id} className="group flex max-w-48 min-w-20 items-center">
              <ListRow
                aria-current={isActive || undefined}
                title={program}
                onClick={() => onChoose(id)}
                className={cn(
                  'w-auto text-secondary text-muted -outline-offset-2 aria-[current]:text-fg',
                  hasEnded && 'line-through',
                )}
              >
                <span className="truncate">{program}</span>
              </ListRow>
              <IconButton
                icon={X}
                size="sm"
                label={t('terminal.close', { program })}
                className={cn(
                  '-outline-offset-2 transition-opacity',
                  'group-hover:opacity-100 focus-visible:opacity-100 pointer-coarse:opacity-100',
                  !isActive && 'opacity-0',
                )}
                onClick={() => onClose(id)}
              />
            </li>
          )
        })}
      </ul>
      <IconButton icon={Plus} label={t('terminal.new')} onClick={onOpen} />
    </div>
  )
}
