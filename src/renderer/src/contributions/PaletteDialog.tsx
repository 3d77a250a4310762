import { Command as Menu } from 'cmdk'
import type { LucideIcon } from 'lucide-react'
import type { KeyboardEvent } from 'react'
import { flushSync } from 'react-dom'
import { cn, Icon, Kbd, Modal, optionLook } from '../components/ui/index.ts'
import { useTranslation } from '../i18n/index.ts'

export interface PaletteCommand {
  id: string
  label: string
  icon?: LucideIcon
  /** Tells entries of the same name apart, and is found too. */
  detail?: string
  shortcut?: string
  run(): void
}

export interface PaletteGroup {
  heading?: string
  commands: readonly PaletteCommand[]
}

interface PaletteDialogProps {
  title: string
  placeholder: string
  /** What stands there when nothing was found. */
  empty?: string
  search: string
  onSearch(search: string): void
  /** What fits the search, the likeliest first. */
  groups: readonly PaletteGroup[]
  onClose(): void
  onKeyDown?(event: KeyboardEvent): void
}

/** A field over a list of what fits it. Enter runs the marked entry. */
export function PaletteDialog({ title, placeholder, empty, search, onSearch, groups, ...rest }: PaletteDialogProps) {
  const { t } = useTranslation()
  const { onClose, onKeyDown } = rest
  return (
    <Modal
      open
      onOpenChange={onClose}
      title={title}
      // No title, as the field says it. Fixed at the top, so that the field stays in place while the list shrinks.
      className="top-[max(16px,12dvh)] max-w-140 translate-y-0 [&>div]:p-0 [&>header]:hidden"
    >
      <Menu label={title} shouldFilter={false} loop onKeyDown={onKeyDown}>
        <Menu.Input
          data-autofocus
          value={search}
          onValueChange={onSearch}
          placeholder={placeholder}
          className="h-12 w-full border-b border-border bg-transparent px-3 text-conversation outline-none"
        />
        <Menu.List
          label={title}
          className={cn('max-h-[min(24rem,60dvh)] scroll-py-1 overflow-y-auto p-1', groups.length === 0 && 'hidden')}
        >
          {groups.map(({ heading, commands }) => (
            <Menu.Group key={heading} heading={heading}>
              {commands.map(({ id, label, icon, detail, shortcut, run }) => (
                <Menu.Item
                  key={id}
                  value={id}
                  onSelect={() => {
                    flushSync(onClose)
                    // Runs after the dialog has given the focus back, since the command may move it.
                    setTimeout(run)
                  }}
                  className={optionLook}
                >
                  {icon && <Icon icon={icon} className="text-subtle" />}
                  <span className="truncate">{label}</span>
                  {detail && <span className="max-w-1/2 shrink-0 truncate text-secondary text-muted">{detail}</span>}
                  {shortcut && <Kbd className="ml-auto">{shortcut}</Kbd>}
                </Menu.Item>
              ))}
            </Menu.Group>
          ))}
        </Menu.List>
        {/* A list of options may hold nothing else. */}
        {groups.length === 0 && <p className="px-3 py-6 text-center text-muted">{empty ?? t('common.nothingFound')}</p>}
      </Menu>
    </Modal>
  )
}
