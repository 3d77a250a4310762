import { isRecord } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import { VaultEntry, type VaultEntrySummary, VaultGroup } from '@loomdesk/ipc/areas/vault'
import { z } from 'zod'
import { openBox, type VaultEnvelope } from './envelope.ts'

export const MOST_ENTRIES = 5000
export const MOST_GROUPS = 500

const hasUniqueIds = (items: readonly { id: string }[]) => new Set(items.map(({ id }) => id)).size === items.length

const VaultDocument = z.looseObject({
  entries: z.array(VaultEntry).max(MOST_ENTRIES).refine(hasUniqueIds),
  groups: z.array(VaultGroup).max(MOST_GROUPS).refine(hasUniqueIds),
})
/** What a vault holds. */
export type VaultDocument = z.output<typeof VaultDocument>

export function readDocument(envelope: VaultEnvelope, vaultKey: Buffer): VaultDocument {
  const plaintext = openBox(vaultKey, envelope, 'data')
  try {
    return VaultDocument.parse(modernize(JSON.parse(plaintext.toString())))
  } catch (error) {
    // The messages of both failures quote what they have read.
    throw invalidContents(error instanceof z.ZodError ? describePlaces(error) : undefined)
  } finally {
    plaintext.fill(0)
  }
}

/** Whatever could not be read again is refused, or the vault would never open any more. */
export function formatDocument(document: VaultDocument): Buffer {
  const { success, error } = VaultDocument.safeParse(document)
  if (!success) throw invalidContents(describePlaces(error))
  return Buffer.from(JSON.stringify(document))
}

function invalidContents(cause: unknown): Error {
  return localizedError('Invalid vault contents.', 'vault.errors.corrupt', undefined, cause)
}

function describePlaces({ issues }: z.ZodError): Error {
  return new Error(`Refused: ${issues.map(({ path, code }) => `${path.join('.')} (${code})`).join(', ')}`)
}

/** Earlier versions stored a bare list of entries, each with one environment. */
function modernize(stored: unknown): unknown {
  const document = Array.isArray(stored) ? { entries: stored } : stored
  if (!isRecord(document) || !Array.isArray(document.entries)) return document
  const entries = document.entries.map((entry: unknown) => {
    if (!isRecord(entry) || entry.environments !== undefined || typeof entry.environment !== 'string') return entry
    const { environment, ...rest } = entry
    return { ...rest, environments: [environment.trim()].filter(Boolean) }
  })
  return { groups: [], ...document, entries }
}

/** The fields of an entry that are no secret, and none that a newer version may have added. */
export function summarize(entry: VaultEntry): VaultEntrySummary {
  const { id, name, username, origin, projectId, groupId, environments, tags, agentAllowed, createdAt, updatedAt } =
    entry
  return {
    id,
    name,
    ...(username !== undefined && { username }),
    ...(origin !== undefined && { origin }),
    ...(projectId !== undefined && { projectId }),
    ...(groupId !== undefined && { groupId }),
    environments,
    tags,
    agentAllowed,
    createdAt,
    updatedAt,
  }
}
