import { Switch } from './Toggle.tsx'

interface SwitchRowProps {
  name: string
  /** One sentence about what it brings, or costs. */
  hint: string
  isOn: boolean
  onChange(isOn: boolean): void
}

/** A switch in a menu, which stays open. */
export function SwitchRow({ name, hint, isOn, onChange }: SwitchRowProps) {
  return (
    <label className="flex items-center gap-3 rounded-control px-2 py-1.5 hover:bg-fg/4">
      <span className="min-w-0 flex-1 font-medium">
        {name}
        <span className="block text-secondary font-normal text-pretty text-muted">{hint}</span>
      </span>
      <Switch checked={isOn} onCheckedChange={onChange} />
    </label>
  )
}
