import { isRecord } from '@loomdesk/engine-shared'
import { setting } from '@loomdesk/ipc'
import type { AlwaysAllowEntry } from '@loomdesk/ipc/areas/permission'
import { z } from 'zod'
import type { ConfigStore } from '../platform/index.ts'

/** The entries of each project, by the project's path. */
export const alwaysAllow = setting('permissions.alwaysAllow', {
  schema: z.record(z.string(), z.unknown()),
  default: {},
  changedBy: 'service',
})

/** What agents may run unasked in a project, in the order in which the person allowed it. */
export function listAlwaysAllowed(config: Pick<ConfigStore, 'get'>, projectPath: string): AlwaysAllowEntry[] {
  return readEntries(config.get(alwaysAllow), projectPath)
}

/** Only the very same text of a command counts. Without one, the tool as a whole must have been allowed. */
export function isAlwaysAllowed(
  config: Pick<ConfigStore, 'get'>,
  projectPath: string,
  wanted: AlwaysAllowEntry,
): boolean {
  return listAlwaysAllowed(config, projectPath).some((entry) => isSameEntry(entry, wanted))
}

export async function addAlwaysAllow(config: ConfigStore, projectPath: string, added: AlwaysAllowEntry): Promise<void> {
  await changeEntries(config, projectPath, (entries) =>
    entries.some((entry) => isSameEntry(entry, added)) ? entries : [...entries, added],
  )
}

/** Answers whether there was such an entry. */
export async function removeAlwaysAllow(
  config: ConfigStore,
  projectPath: string,
  removed: AlwaysAllowEntry,
): Promise<boolean> {
  if (!isAlwaysAllowed(config, projectPath, removed)) return false
  await changeEntries(config, projectPath, (entries) => entries.filter((entry) => !isSameEntry(entry, removed)))
  return true
}

function isSameEntry(one: AlwaysAllowEntry, other: AlwaysAllowEntry): boolean {
  return one.toolName === other.toolName && one.owner === other.owner && one.commandPattern === other.commandPattern
}

async function changeEntries(
  config: ConfigStore,
  projectPath: string,
  change: (entries: AlwaysAllowEntry[]) => AlwaysAllowEntry[],
): Promise<void> {
  await config.change(alwaysAllow, (stored) => {
    const { [projectPath]: _, ...others } = stored
    const entries = change(readEntries(stored, projectPath))
    return entries.length > 0 ? { ...others, [projectPath]: entries } : others
  })
}

/** Leaves out what is no entry: the file can be edited by hand. */
function readEntries(stored: Readonly<Record<string, unknown>>, projectPath: string): AlwaysAllowEntry[] {
  const entries = Object.hasOwn(stored, projectPath) ? stored[projectPath] : undefined
  return Array.isArray(entries) ? entries.filter(isEntry) : []
}

function isEntry(value: unknown): value is AlwaysAllowEntry {
  if (!isRecord(value) || typeof value.toolName !== 'string') return false
  return [value.owner, value.commandPattern].every((text) => text === undefined || typeof text === 'string')
}
