import type { SettingsViewProps } from '../../workspace/index.ts'
import { SECTIONS } from './sections.ts'

/** One section of the settings, which scrolls by itself. */
export function SettingsPage({ section }: Pick<SettingsViewProps, 'section'>) {
  const { id, View } = SECTIONS.find(({ id }) => id === section) ?? SECTIONS[0]!
  return (
    <div key={id} className="h-full overflow-y-auto">
      <div className="mx-auto flex w-full max-w-188 flex-col gap-4 p-4 sm:py-6">
        <View />
      </div>
    </div>
  )
}
