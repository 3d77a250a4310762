import { contributed, SETTINGS_SECTIONS, useAvailable } from '../../contributions/index.ts'

/** The sections that have something for this person, each with its cards from top to bottom. */
export function useSections() {
  const cards = useAvailable(contributed().flatMap(({ settings }) => settings ?? [])).toSorted(
    (a, b) => (a.order ?? 0) - (b.order ?? 0),
  )
  return SETTINGS_SECTIONS.map((section) => ({
    ...section,
    cards: cards.filter((card) => card.section === section.id),
  })).filter((section) => section.cards.length > 0)
}
