/*
 * Holds the agent and effort that new tasks begin with, read from storage at load and written back
 * with each change.
 */
import { readStorage, Store, writeStorage } from '../../store/index.ts'

const keys = { agent: 'loom:plan:defaultAgent', effort: 'loom:plan:defaultEffort' } as const
type TaskDefaults = { [Field in keyof typeof keys]?: string }

/** What new tasks of the person begin with. Where nothing is chosen, agents decide. */
export const taskDefaults = new Store<TaskDefaults>({
  ...readDefault('agent'),
  ...readDefault('effort'),
})

export function setTaskDefault(field: keyof TaskDefaults, value: string): void {
  writeStorage(keys[field], value || null)
  // The field is taken out before it is put back, so an empty value leaves no key behind, just as
  // readDefault gives none for it.
  const { [field]: _, ...others } = taskDefaults.getState()
  taskDefaults.set({ ...others, ...(value && { [field]: value }) })
}

function readDefault(field: keyof TaskDefaults): TaskDefaults {
  const value = readStorage(keys[field])
  return value ? { [field]: value } : {}
}
