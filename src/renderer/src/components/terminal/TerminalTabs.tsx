/*
 * Fits the terminals to the general row of closable tabs. A tab is named after its program, or by
 * a general word while none is known; choosing and closing pass straight through, and opening gets
 * a button of its own.
 */
import { Plus } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { ClosableTabs, IconButton } from '../ui/index.ts'
import type { TerminalTab } from './sessionTerminals.ts'

interface TerminalTabsProps {
  /**
   * An id takes the emulator's place, so callbacks hand back a string.
   */
  tabs: readonly (Omit<TerminalTab, 'emulator'> & { id: string })[]
  active: string | undefined
  onChoose(id: string): void
  onClose(id: string): void
  onOpen(): void
}

/** The terminals in a row, named after what runs in them. */
export function TerminalTabs({ tabs, onOpen, ...rest }: TerminalTabsProps) {
  const { t } = useTranslation()
  return (
    <ClosableTabs
      label={t('terminal.list')}
      tabs={tabs.map(({ id, program = t('workspace.terminal'), hasEnded }) => ({ id, name: program, hasEnded }))}
      nameClosing={(program) => t('terminal.close', { program })}
      {...rest}
    >
      <IconButton icon={Plus} label={t('terminal.new')} onClick={onOpen} />
    </ClosableTabs>
  )
}
