import { localizedError } from '@loomdesk/ipc'
import type { VaultEntry, VaultEntrySummary, VaultGroup } from '@loomdesk/ipc/areas/vault'
import { MOST_ENTRIES } from './vaultDocument.ts'

const MOST_EARLIER_VALUES = 10

/** Looks for a text in lower case. The empty one is everywhere. */
export function matches(
  { name, username, origin, projectId, environments, tags }: VaultEntrySummary,
  wanted: string,
): boolean {
  if (wanted === '') return true
  const texts = [name, username, origin, projectId, ...environments, ...tags]
  return texts.some((text) => text?.toLocaleLowerCase().includes(wanted))
}

/** People and agents write the names of entries, groups and environments in capitals or not. */
export function isSameText(one: string | undefined, other: string | undefined): boolean {
  return one !== undefined && one.toLocaleLowerCase() === other?.toLocaleLowerCase()
}

export function findEntry(entries: readonly VaultEntry[], id: string, expectedUpdatedAt?: string): VaultEntry {
  const entry = entries.find((other) => other.id === id)
  if (!entry) throw localizedError('Secret does not exist.', 'vault.errors.gone')
  if (expectedUpdatedAt !== undefined && expectedUpdatedAt !== entry.updatedAt) throw entryChanged()
  return entry
}

export function findGroup(groups: readonly VaultGroup[], id: string) {
  const group = groups.find((other) => other.id === id)
  if (!group) throw localizedError('Group does not exist.', 'vault.errors.groupGone')
  return group
}

export function requireRoom(entries: readonly unknown[], added: number): void {
  if (entries.length + added <= MOST_ENTRIES) return
  throw localizedError('Vault entry limit reached.', 'vault.errors.limit')
}

export function requireOrigin(origin: string | undefined): void {
  if (origin === undefined || origin === '*') return
  const url = URL.parse(origin)
  if (url?.protocol === 'https:' && url.origin === origin) return
  throw localizedError(
    'Origin must be an exact HTTPS origin without path or credentials, or "*".',
    'vault.errors.origin',
  )
}

export function entryChanged(): Error {
  return localizedError('VAULT_ENTRY_CHANGED', 'vault.errors.entryChanged')
}

/** A website may refuse a new password, so the last ones are kept. */
export function replaceValue(entry: VaultEntry, value: string, now: string): VaultEntry {
  if (value === entry.value) return entry
  const replacedAt = moveOn(entry, now)
  const earlier = [{ value: entry.value, replacedAt }, ...(entry.earlier ?? [])].slice(0, MOST_EARLIER_VALUES)
  return { ...entry, value, earlier, updatedAt: replacedAt }
}

/** The time of a change is later than that of the last one, whatever the clock says. */
export function moveOn(entry: VaultEntry | undefined, now: string): string {
  if (!entry || now > entry.updatedAt) return now
  return new Date(Date.parse(entry.updatedAt) + 1).toISOString()
}

/** Leaves out fields that may be missing. */
export function without<T extends object>(value: T, fields: readonly (keyof T)[]): T {
  return Object.fromEntries(Object.entries(value).filter(([name]) => !fields.includes(name as keyof T))) as T
}
