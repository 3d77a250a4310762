import { isRecord } from '@loomdesk/engine-shared'
import type { AlwaysAllowEntry } from '@loomdesk/ipc/areas/permission'
import { getConfig, mutateConfig } from '../platform/index.ts'

/** Holds an object with the list of each project, by the project's path. */
const ALWAYS_ALLOW_CONFIG_KEY = 'permissions.alwaysAllow'

/** What agents may run unasked in a project, in the order in which the person allowed it. */
export function listAlwaysAllowed(projectPath: string): AlwaysAllowEntry[] {
  return readEntries(getConfig(ALWAYS_ALLOW_CONFIG_KEY), projectPath)
}

/** Only the very same text of a command counts. Without one, the tool as a whole must have been allowed. */
export function isAlwaysAllowed(projectPath: string, wanted: AlwaysAllowEntry): boolean {
  return listAlwaysAllowed(projectPath).some((entry) => isSameEntry(entry, wanted))
}

export async function addAlwaysAllow(projectPath: string, added: AlwaysAllowEntry): Promise<void> {
  await changeEntries(projectPath, (entries) =>
    entries.some((entry) => isSameEntry(entry, added)) ? entries : [...entries, added],
  )
}

/** Answers whether there was such an entry. */
export async function removeAlwaysAllow(projectPath: string, removed: AlwaysAllowEntry): Promise<boolean> {
  if (!isAlwaysAllowed(projectPath, removed)) return false
  await changeEntries(projectPath, (entries) => entries.filter((entry) => !isSameEntry(entry, removed)))
  return true
}

function isSameEntry(one: AlwaysAllowEntry, other: AlwaysAllowEntry): boolean {
  return one.toolName === other.toolName && one.owner === other.owner && one.commandPattern === other.commandPattern
}

async function changeEntries(
  projectPath: string,
  change: (entries: AlwaysAllowEntry[]) => AlwaysAllowEntry[],
): Promise<void> {
  await mutateConfig((config) => {
    const stored = config[ALWAYS_ALLOW_CONFIG_KEY]
    const { [projectPath]: _, ...others } = isRecord(stored) ? stored : {}
    const entries = change(readEntries(stored, projectPath))
    config[ALWAYS_ALLOW_CONFIG_KEY] = entries.length > 0 ? { ...others, [projectPath]: entries } : others
  })
}

/** Leaves out what is no entry: the file can be edited by hand. */
function readEntries(stored: unknown, projectPath: string): AlwaysAllowEntry[] {
  const entries = isRecord(stored) && Object.hasOwn(stored, projectPath) ? stored[projectPath] : undefined
  return Array.isArray(entries) ? entries.filter(isEntry) : []
}

function isEntry(value: unknown): value is AlwaysAllowEntry {
  if (!isRecord(value) || typeof value.toolName !== 'string') return false
  return [value.owner, value.commandPattern].every((text) => text === undefined || typeof text === 'string')
}
