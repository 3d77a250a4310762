import { useStepName } from '../sessions/EffortMenu.tsx'
import { Select } from '../ui/index.ts'

interface EffortSelectProps {
  label: string
  /** The levels that the model offers. */
  levels: readonly string[]
  value: string | undefined
  onChange(level: string | undefined): void
}

/** How hard the agent thinks. Absent where there is nothing to choose. */
export function EffortSelect({ label, levels, value, onChange }: EffortSelectProps) {
  const nameStep = useStepName()
  // A level that the model does not support stays listed, so that it can be removed.
  const offered = value === undefined || levels.includes(value) ? levels : [...levels, value]
  if (offered.length === 0) return null
  return (
    <Select
      aria-label={label}
      value={value ?? ''}
      onChange={({ target }) => onChange(target.value || undefined)}
      options={[
        { value: '', label: nameStep(undefined) },
        ...offered.map((level) => ({ value: level, label: nameStep({ kind: 'level', level }) })),
      ]}
    />
  )
}
