/*
 * Lists the keyboard shortcuts of the board for reading; no key is handled here.
 */
import { useTranslation } from '../../i18n/index.ts'
import { isMac } from '../../ipc/index.ts'
import { Kbd, Modal } from '../ui/index.ts'

/**
 * Also used for the hints in the menu and the toolbar, so they name the same key as this list.
 */
export const MODIFIER = isMac ? '⌘' : 'Ctrl'

/**
 * Pairs of translation key and keys to show. The translation key also serves as React key, so it
 * may occur only once.
 */
const SHORTCUTS = [
  ['flowboard.undo', `${MODIFIER} Z`],
  ['flowboard.redo', `${MODIFIER} ⇧ Z`],
  ['flowboard.delete', 'Delete / Backspace'],
  ['flowboard.selectAll', `${MODIFIER} A`],
  ['flowboard.duplicate', `${MODIFIER} D`],
  ['flowboard.copy', `${MODIFIER} C`],
  ['flowboard.paste', `${MODIFIER} V`],
] as const

export function ShortcutsDialog({ open, onOpenChange }: { open: boolean; onOpenChange(open: boolean): void }) {
  const { t } = useTranslation()
  return (
    <Modal {...{ open, onOpenChange }} title={t('flowboard.shortcuts')}>
      <dl className="grid grid-cols-[1fr_auto] gap-x-6 gap-y-2">
        {SHORTCUTS.map(([label, keys]) => (
          <div key={label} className="contents">
            <dt>{t(label)}</dt>
            <dd>
              <Kbd>{keys}</Kbd>
            </dd>
          </div>
        ))}
      </dl>
    </Modal>
  )
}
