import { useState } from 'react'
import { useTranslation } from '../i18n/index.ts'
import { matchesSearch, simplifyText } from '../i18n/search.ts'
import { PaletteDialog, type PaletteGroup } from '../contributions/PaletteDialog.tsx'

interface CommandPaletteProps {
  open: boolean
  onOpenChange(open: boolean): void
  groups: readonly (PaletteGroup & {
    /** How many to show before anything is typed. All unless given. */
    preview?: number
  })[]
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
    <PaletteDialog
      title={t('palette.title')}
      placeholder={t('palette.placeholder')}
      empty={t('palette.none')}
      search={search}
      onSearch={setSearch}
      groups={found}
      onClose={() => onOpenChange(false)}
    />
  )
}
