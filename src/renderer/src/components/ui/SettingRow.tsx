import { useId, type ReactNode } from 'react'

interface SettingRowProps {
  label: string
  /** One sentence that helps to choose. */
  hint?: string
  hintId?: string
  /** The control, which fills its column. */
  children: ReactNode
}

/** One row of settings. Unlike the kit's, it can hold several controls, each with a name of its own. */
export function SettingRow({ label, hint, hintId, children }: SettingRowProps) {
  const ownId = useId()
  const noteId = hint === undefined ? undefined : (hintId ?? ownId)
  return (
    <fieldset
      aria-describedby={noteId}
      className="grid gap-2 has-[[role=switch]]:grid-cols-[1fr_auto] has-[[role=switch]]:items-center @md:grid-cols-[minmax(0,24rem)_16rem] @md:items-center @md:justify-between @md:gap-8"
    >
      <legend className="sr-only">{label}</legend>
      <div>
        <div aria-hidden className="font-medium">
          {label}
        </div>
        {hint !== undefined && (
          <p id={noteId} className="text-secondary text-pretty text-muted">
            {hint}
          </p>
        )}
      </div>
      <div className="grid has-[>[role=switch]]:justify-end">{children}</div>
    </fieldset>
  )
}
