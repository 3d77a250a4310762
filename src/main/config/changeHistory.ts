import { isRecord } from '@loomdesk/engine-shared'
import { setting } from '@loomdesk/ipc'
import { ProfileDraft } from '@loomdesk/ipc/areas/profile'
import { z } from 'zod'
import type { ConfigStore } from '../platform/index.ts'

const base = { id: z.string(), changedAt: z.number() }

const SettingChange = z.object({
  ...base,
  key: z.string(),
  /** Absent where the default held. */
  before: z.unknown().optional(),
  after: z.unknown().optional(),
})

/** Earlier versions knew one model for each profile, which stood beside its other fields. */
const StoredProfile = z.preprocess((profile) => {
  if (!isRecord(profile) || 'models' in profile) return profile
  const { providerId, modelId, ...fields } = profile
  const model = {
    ...(typeof providerId === 'string' && { providerId }),
    ...(typeof modelId === 'string' && { modelId }),
  }
  return { ...fields, models: Object.keys(model).length > 0 ? [model] : [] }
}, ProfileDraft)

const ProfileChange = z.object({
  ...base,
  /** Absent for a new profile. */
  before: StoredProfile.optional(),
  /** Absent for a deleted one. */
  after: StoredProfile.optional(),
  /** The file of a deleted one, in which people may have written more. */
  source: z.string().optional(),
  /** The folder of the project that has the profile. */
  projectPath: z.string().optional(),
})

type SettingChange = z.output<typeof SettingChange>
export type ProfileChange = z.output<typeof ProfileChange>
export type Change = SettingChange | ProfileChange

/** What agents have changed of the configuration, oldest first. One that cannot be read is not replaced by an empty one. */
const changeHistory = setting('configurationTool.history', {
  schema: z.array(z.union([SettingChange, ProfileChange])),
  default: [],
  changedBy: 'service',
  mustBeValid: true,
})

const MAX_CHANGES = 50

export class ChangeHistory {
  readonly #config: ConfigStore

  constructor(config: ConfigStore) {
    this.#config = config
  }

  list(): readonly Change[] {
    return this.#config.get(changeHistory)
  }

  /** The named one, or the last. */
  require(id: string | undefined): Change {
    const change = id === undefined ? this.list().at(-1) : this.list().find((one) => one.id === id)
    if (change) return change
    throw new Error(id === undefined ? 'There is no change to undo.' : `There is no change with the id "${id}".`)
  }

  async add(change: Change): Promise<void> {
    await this.#config.change(changeHistory, (changes) => [...changes, change].slice(-MAX_CHANGES))
  }

  async remove(id: string): Promise<void> {
    await this.#config.change(changeHistory, (changes) => changes.filter((change) => change.id !== id))
  }
}

export function isSettingChange(change: Change): change is SettingChange {
  return 'key' in change
}
