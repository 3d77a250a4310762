/*
 * Lets the rest of the application read and change the secrets, groups and agent permissions of
 * one vault. Reads go through `readDocument()`. Writes hand `change` a callback that gets the
 * present document and one timestamp, and gives back the parts to replace, the events to record
 * and the result for the caller. Checks that depend on the contents run inside that callback, so
 * they judge the same document that the change is built from. The callbacks build new arrays and
 * objects instead of altering the old ones, which the summary cache relies on.
 */
import { randomUUID } from 'node:crypto'
import { localizedError } from '@loomdesk/ipc'
import type {
  ListedVaultEntry,
  VaultEntry,
  VaultEntrySummary,
  VaultGroup,
  VaultStatus,
  VaultUpsertInput,
} from '@loomdesk/ipc/areas/vault'
import type { z } from 'zod'
import type { SecretUsage } from './secretUsage.ts'
import {
  entryChanged,
  findEntry,
  findGroup,
  isSameText,
  matches,
  moveOn,
  replaceValue,
  requireOrigin,
  requireRoom,
  without,
} from './vaultEntries.ts'
import { MOST_ENTRIES, MOST_GROUPS, summarize, type VaultDocument } from './vaultDocument.ts'
import { VaultFile, type VaultFileNeeds } from './vaultFile.ts'

interface Needs extends VaultFileNeeds {
  usage: SecretUsage
}

type Summary = Omit<ListedVaultEntry, 'lastUsedAt' | 'usesLast24h'>

/**
 * Fields that an update clears when the input lacks them. An optional field missing from this list
 * would keep its old value in `upsert` after the person has emptied it.
 */
const OPTIONAL_FIELDS = ['username', 'origin', 'projectId', 'groupId'] as const

export type VaultEntryInput = z.output<typeof VaultUpsertInput>

/** What people do with the entries of their vault. */
export class VaultStore extends VaultFile {
  readonly #usage: SecretUsage
  /** The summaries of each document, sorted by name. */
  readonly #summaries = new WeakMap<VaultDocument, readonly Summary[]>()

  constructor({ usage, ...needs }: Needs) {
    super(needs)
    this.#usage = usage
  }

  status(): VaultStatus {
    // `revision` is meant to be compared, not read: it differs once the signature, a usage count
    // or the presence of a new recovery key differs. While the vault is closed the counts are left
    // out, and a missing signature turns into null in the JSON.
    const { signature, isOpen, newRecoveryKey } = this
    const used = isOpen ? [...this.#usage.read()].map(([id, { usesLast24h }]) => [id, usesLast24h]) : []
    return {
      exists: signature !== undefined,
      locked: !isOpen,
      revision: JSON.stringify([signature, used, newRecoveryKey !== undefined]),
    }
  }

  /** Lists the entries by name. The query is looked for in everything but the secrets. */
  list(query = ''): ListedVaultEntry[] {
    const document = this.readDocument()
    // The cache is keyed by the document object itself, so it holds just as long as a changed
    // vault means a new object. Editing a document in place would leave old summaries in the list.
    const summaries = this.#summaries.get(document) ?? summarizeAll(document)
    this.#summaries.set(document, summaries)
    const uses = this.#usage.read()
    const wanted = query.toLocaleLowerCase()
    // Usage is merged into copies on each call, since it changes without the document changing. An
    // entry with no recorded use gets neither `lastUsedAt` nor `usesLast24h`, because spreading
    // undefined adds nothing.
    return summaries.filter((entry) => matches(entry, wanted)).map((entry) => ({ ...entry, ...uses.get(entry.id) }))
  }

  listGroups(): VaultGroup[] {
    return this.readDocument().groups.toSorted((a, b) => collator.compare(a.name, b.name))
  }

  /** Neither this nor copying counts as a use. */
  reveal(id: string): string {
    const entry = this.readDocument().entries.find((other) => other.id === id)
    if (!entry) throw localizedError('The secret was not found.', 'vault.errors.gone')
    return entry.value
  }

  /** Adds an entry, or replaces what the person decides about one. Its value stays when none is given. */
  async upsert({ id, expectedUpdatedAt, value, ...fields }: VaultEntryInput): Promise<VaultEntrySummary> {
    requireOrigin(fields.origin)
    return this.change(({ entries, groups }, now) => {
      // An `id` means an update, and there is no falling back to adding: an entry that cannot be
      // found, or that no longer fits `expectedUpdatedAt`, ends the call in `findEntry`.
      const previous = id === undefined ? undefined : findEntry(entries, id, expectedUpdatedAt)
      if (!previous && value === undefined) {
        throw localizedError('Secret value is required.', 'vault.errors.valueRequired')
      }
      if (!previous) requireRoom(entries, 1)
      // Called for its check alone, so that an entry does not point to a group that is not there.
      if (fields.groupId !== undefined) findGroup(groups, fields.groupId)
      // The order of the spreads matters. If the old entry has the username "ada" and the input
      // has none, `without` drops it and `fields` does not bring it back. Fields unknown to this
      // code survive from `previous`, and `updatedAt` comes last so that nothing overrides it. In
      // the branch for new entries `value!` holds, because a missing value was refused above.
      const entry: VaultEntry = previous
        ? {
            // What the person left out is gone, unlike what a newer version has added.
            ...without(replaceValue(previous, value ?? previous.value, now), OPTIONAL_FIELDS),
            ...fields,
            updatedAt: moveOn(previous, now),
          }
        : { ...fields, id: randomUUID(), value: value!, createdAt: now, updatedAt: now }
      // An updated entry moves to the end of the stored order. For a new one `previous` is
      // undefined, and the filter removes nothing.
      return {
        document: { entries: [...entries.filter((other) => other !== previous), entry] },
        events: [{ action: previous ? 'update' : 'add', id: entry.id }],
        result: summarize(entry),
      }
    })
  }

  /** The present value takes the place of the one that comes back. */
  async restore(id: string, replacedAt: string): Promise<VaultEntrySummary> {
    return this.change(({ entries }, now) => {
      const previous = findEntry(entries, id)
      const wanted = previous.earlier?.find((earlier) => earlier.replacedAt === replacedAt)
      if (!wanted) throw entryChanged()
      // The chosen value leaves the history before `replaceValue` runs. With the history [A, B]
      // and A wanted, `others` keeps [B], and A is passed on as the new value. Comparing by
      // identity removes one item even if two share a `replacedAt`.
      const others = { ...previous, earlier: previous.earlier?.filter((earlier) => earlier !== wanted) }
      const entry = replaceValue(others, wanted.value, now)
      return {
        document: { entries: entries.map((other) => (other === previous ? entry : other)) },
        events: [{ action: 'restore', id }],
        result: summarize(entry),
      }
    })
  }

  async delete(id: string, expectedUpdatedAt?: string): Promise<void> {
    await this.deleteAll([{ id, updatedAt: expectedUpdatedAt }])
  }

  /** Deletes them all, or none: one that has changed since `updatedAt` is not what the person has agreed to. */
  async deleteAll(unwanted: readonly { id: string; updatedAt?: string | undefined }[]): Promise<void> {
    if (unwanted.length === 0) return
    await this.change(({ entries }) => {
      // `findEntry` runs for the whole list before anything is filtered, so one stale or missing
      // entry stops the deletion while the document is still untouched.
      const deleted = new Set(unwanted.map(({ id, updatedAt }) => findEntry(entries, id, updatedAt)))
      return {
        document: { entries: entries.filter((entry) => !deleted.has(entry)) },
        events: unwanted.map(({ id }) => ({ action: 'delete', id })),
        result: undefined,
      }
    })
  }

  async setAgentAccess(ids: readonly string[], allowed: boolean): Promise<number> {
    return this.change(({ entries }, now) => {
      const chosen = new Set(ids)
      // Entries that already have the wanted setting keep their `updatedAt` and are not counted,
      // and unknown ids are passed over. Of three ids, with one already allowed and one unknown,
      // the answer is 1.
      const isChanged = (entry: VaultEntry) => chosen.has(entry.id) && entry.agentAllowed !== allowed
      const updated = entries.filter(isChanged).length
      // With nothing to alter, neither a document nor an event is handed back.
      if (updated === 0) return { result: 0 }
      const changed = entries.map((entry) =>
        isChanged(entry) ? { ...entry, agentAllowed: allowed, updatedAt: moveOn(entry, now) } : entry,
      )
      return {
        document: { entries: changed },
        events: [{ action: 'set-agent-access', allowed, updated }],
        result: updated,
      }
    })
  }

  async createGroup(name: string): Promise<VaultGroup> {
    return this.change(({ groups }, now) => {
      if (groups.some((group) => isSameText(group.name, name))) {
        throw localizedError('A group with that name already exists.', 'vault.errors.groupExists')
      }
      // The new group is not counted yet, so a vault that already holds `MOST_GROUPS` is full.
      if (groups.length >= MOST_GROUPS) throw localizedError('Vault group limit reached.', 'vault.errors.limit')
      const group = { id: randomUUID(), name, createdAt: now, updatedAt: now }
      return {
        document: { groups: [...groups, group] },
        events: [{ action: 'group-create', id: group.id }],
        result: group,
      }
    })
  }

  /** Answers how many entries have no group any more. */
  async deleteGroup(id: string): Promise<number> {
    // The group and the references to it go in one change, so no entry is left with the id of a
    // deleted group. The entries themselves stay.
    return this.change(({ entries, groups }, now) => {
      const group = findGroup(groups, id)
      const ungrouped = entries.filter(({ groupId }) => groupId === id).length
      return {
        document: {
          groups: groups.filter((other) => other !== group),
          entries: entries.map((entry) =>
            entry.groupId === id ? { ...without(entry, ['groupId']), updatedAt: moveOn(entry, now) } : entry,
          ),
        },
        events: [{ action: 'group-delete', id, ungrouped }],
        result: ungrouped,
      }
    })
  }

  /** Adds them all, or none. */
  async importEntries(added: readonly VaultEntryInput[]): Promise<VaultEntrySummary[]> {
    if (added.length === 0 || added.length > MOST_ENTRIES) {
      throw localizedError('Invalid import entry count.', 'vault.errors.limit')
    }
    // The whole batch is checked before the change begins. This is also what makes `entry.value!`
    // below hold.
    for (const { id, expectedUpdatedAt, value, origin } of added) {
      if (id !== undefined || expectedUpdatedAt !== undefined || value === undefined) {
        throw localizedError('Import requires new entries with values.', 'vault.errors.valueRequired')
      }
      requireOrigin(origin)
    }
    return this.change(({ entries }, now) => {
      requireRoom(entries, added.length)
      const imported = added.map((entry): VaultEntry => {
        return { ...entry, id: randomUUID(), value: entry.value!, createdAt: now, updatedAt: now }
      })
      return {
        document: { entries: [...entries, ...imported] },
        events: imported.map(({ id }) => ({ action: 'import-entry', id })),
        result: imported.map(summarize),
      }
    })
  }
}

const collator = new Intl.Collator()

/**
 * Of earlier values just the `replacedAt` stamps are listed. They are what `restore` takes to find
 * the value that is wanted.
 */
function summarizeAll({ entries }: VaultDocument): readonly Summary[] {
  return entries
    .map((entry) => ({ ...summarize(entry), replacedAt: (entry.earlier ?? []).map(({ replacedAt }) => replacedAt) }))
    .toSorted((a, b) => collator.compare(a.name, b.name))
}
