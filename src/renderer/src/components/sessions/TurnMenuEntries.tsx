import { contributed, Part, useAvailable, type TurnMenuEntryProps } from '../../contributions/index.ts'

interface TurnMenuEntriesProps extends TurnMenuEntryProps {
  menu: 'modelMenu' | 'effortMenu'
}

export function TurnMenuEntries({ menu, ...props }: TurnMenuEntriesProps) {
  const entries = useMenuEntries(menu, props.settings)
  if (entries.length === 0) return null
  return (
    <div className="border-t border-border p-1">
      {entries.map(({ Entry }, index) => (
        // oxlint-disable-next-line react/no-array-index-key -- the same entries as long as the menu is open
        <Part key={index}>
          <Entry {...props} />
        </Part>
      ))}
    </div>
  )
}

/** What subjects add to a menu of the composer right now. */
export function useMenuEntries(menu: TurnMenuEntriesProps['menu'], settings: TurnMenuEntryProps['settings']) {
  const entries = contributed().flatMap((contribution) => contribution[menu] ?? [])
  return useAvailable(
    entries.toSorted((a, b) => (a.order ?? 0) - (b.order ?? 0)),
    settings,
  )
}
