import { Command as Menu } from 'cmdk'
import type { LucideIcon } from 'lucide-react'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import { cn, Icon, Kbd, Modal, optionLook } from '../components/ui/index.ts'
import { useTranslation } from '../i18n/index.ts'
import { matchesSearch, simplifyText } from '../i18n/search.ts'

export interface PaletteCommand {
  id: string
  label: string
  icon?: LucideIcon
  /** Tells entries of the same name apart, and is found too. */
  detail?: string
  shortcut?: string
  run(): void
}

interface PaletteGroup {
  heading: string
  commands: readonly PaletteCommand[]
  /** How many to show before anything is typed. All unless given. */
  preview?: number
}

interface CommandPaletteProps {
  open: boolean
  onOpenChange(open: boolean): void
  groups: readonly PaletteGroup[]
}

/** More than this nobody reads; a longer search finds the rest. */
const maxFound = 30

/** Finds commands and sessions by what people remember of their names. */
export function CommandPalette({ open, ...rest }: CommandPaletteProps) {
  return open && <OpenPalette {...rest} />
}

function OpenPalette({ onOpenChange, groups }: Omit<CommandPaletteProps, 'open'>) {
  const { t } = useTranslation()
  const [search, setSearch] = useState('')
  const typed = simplifyText(search).trim()
  const found = groups
    .map(({ heading, commands, preview = maxFound }) => {
      const matches = commands.filter(({ label, detail }) => matchesSearch(typed, label, detail))
      const begins = Map.groupBy(matches, ({ label }) => simplifyText(label).startsWith(typed))
      const ordered = [...(begins.get(true) ?? []), ...(begins.get(false) ?? [])]
      return { heading, commands: ordered.slice(0, typed ? maxFound : preview) }
    })
    .filter(({ commands }) => commands.length > 0)

  return (
    <Modal
      open
      onOpenChange={onOpenChange}
      title={t('palette.title')}
      // Its field says what it is. It keeps its place while the list gets shorter.
      className="top-[max(16px,12dvh)] max-w-140 translate-y-0 [&>div]:p-0 [&>header]:hidden"
    >
      <Menu label={t('palette.title')} shouldFilter={false} loop>
        <Menu.Input
          data-autofocus
          value={search}
          onValueChange={setSearch}
          placeholder={t('palette.placeholder')}
          className="h-12 w-full border-b border-border bg-transparent px-3 text-conversation outline-none"
        />
        <Menu.List
          label={t('palette.title')}
          className={cn('max-h-[min(24rem,60dvh)] scroll-py-1 overflow-y-auto p-1', found.length === 0 && 'hidden')}
        >
          {found.map(({ heading, commands }) => (
            <Menu.Group key={heading} heading={heading}>
              {commands.map(({ id, label, icon, detail, shortcut, run }) => (
                <Menu.Item
                  key={id}
                  value={id}
                  onSelect={() => {
                    flushSync(() => onOpenChange(false))
                    // After the focus has gone back, so that it can go on from there.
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
        {found.length === 0 && <p className="px-3 py-6 text-center text-muted">{t('common.nothingFound')}</p>}
      </Menu>
    </Modal>
  )
}
