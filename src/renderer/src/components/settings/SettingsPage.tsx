import { useEffect } from 'react'
import { contributed, fetchPieces, Part } from '../../contributions/index.ts'
import type { Views } from '../../contributions/views.ts'
import { useSections } from './useSections.ts'

/** One section of the settings, which scrolls by itself. */
export function SettingsPage({ section, item }: Views['settings']) {
  const sections = useSections()
  useEffect(() => fetchPieces(contributed().flatMap(({ settings = [] }) => settings.map(({ Card }) => Card))), [])
  const shown = sections.find(({ id }) => id === section) ?? sections[0]
  return (
    <div key={shown?.id} className="relative h-full overflow-y-auto [scrollbar-gutter:stable_both-edges]">
      <div className="group/cards @container mx-auto flex w-full max-w-188 flex-col gap-4 p-4 sm:py-6">
        {shown?.cards.map(({ Card }, index) => (
          // A page within one of them takes the whole section.
          <div
            // oxlint-disable-next-line react/no-array-index-key -- they are the same as long as the page is there
            key={index}
            className="flex flex-col gap-4 empty:hidden group-has-data-sub-page/cards:not-has-data-sub-page:hidden"
          >
            <Part>
              <Card item={item} />
            </Part>
          </div>
        ))}
      </div>
    </div>
  )
}
