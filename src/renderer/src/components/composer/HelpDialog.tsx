/*
 * Lists slash commands, the keys of the text field and the window's keybindings in one dialog.
 * Each group becomes pairs of keys and effect, which `HelpList` lays out alike. The commands and
 * bindings are read from their registries on rendering, whereas the keys of the text field are
 * written out here and have to be kept in step with it by hand.
 */
import { formatKeybinding } from '../../contributions/keybindings.ts'
import { useWorkspaceKeybindings } from '../../contributions/useWorkspaceKeybindings.ts'
import { useTranslation } from '../../i18n/index.ts'
import { isMac } from '../../ipc/index.ts'
import { Modal } from '../ui/index.ts'
import { listSlashCommands } from './slashCommands.ts'

interface HelpDialogProps {
  open: boolean
  onOpenChange(open: boolean): void
}

/** All that can be done from the text field, and by keys anywhere. */
export function HelpDialog({ open, onOpenChange }: HelpDialogProps) {
  const { t } = useTranslation()
  const enter = t('common.keyEnter')
  return (
    <Modal open={open} onOpenChange={onOpenChange} title={t('composer.help.title')}>
      <HelpList
        title={t('composer.help.commands')}
        rows={listSlashCommands().map(([name, description]) => [name, t(description)])}
      />
      <HelpList
        title={t('composer.help.keys')}
        rows={[
          [enter, t('composer.help.send')],
          [formatKeybinding('Mod+Enter', isMac), t('composer.help.queue')],
          [`${t('common.keyShift')}+${enter}`, t('composer.help.newLine')],
          ['↑ ↓', t('composer.help.history')],
          ['@', t('composer.help.files')],
        ]}
      />
      <WindowKeys />
    </Modal>
  )
}

function WindowKeys() {
  const { t } = useTranslation()
  const { commands, active } = useWorkspaceKeybindings()
  // Takes the binding in force, not a default, and writes it the way the platform does.
  const rows = commands.map(({ id, label }) => [formatKeybinding(active[id], isMac), t(label)] as const)
  // A command whose binding formats to an empty text has no key to show and is left out.
  return <HelpList title={t('settings.keybindings')} rows={rows.filter(([keys]) => keys !== '')} />
}

/**
 * Keys and effect together identify a row, so a list must not hold the same pair twice. The
 * wrapping `div` takes no part in the layout, which lets `dt` and `dd` fill the two columns.
 */
function HelpList({ title, rows }: { title: string; rows: readonly (readonly [string, string])[] }) {
  return (
    <section className="not-first:mt-4">
      <h3 className="mb-1 text-secondary text-subtle">{title}</h3>
      <dl className="grid grid-cols-[104px_1fr] gap-x-4 gap-y-1">
        {rows.map(([keys, effect]) => (
          <div key={keys + effect} className="contents">
            <dt className="font-medium">{keys}</dt>
            <dd className="text-muted">{effect}</dd>
          </div>
        ))}
      </dl>
    </section>
  )
}
