import { z } from 'zod'
import { LONGEST_ENTRY_NAME, LONGEST_SECRET, SHORTEST_MASTER_PASSWORD } from '../constants/vault.ts'
import { channel, LOCAL, type ChannelArea } from '../contract.ts'

export interface VaultStatus {
  exists: boolean
  locked: boolean
  /** Changes with whatever the lists answer, so that nobody has to read them again and again. */
  revision: string
}

export const VaultGroup = z.looseObject({
  id: z.uuid(),
  name: z.string().trim().min(1).max(LONGEST_ENTRY_NAME),
  /** ISO times, as all here. */
  createdAt: z.iso.datetime(),
  updatedAt: z.iso.datetime(),
})
export interface VaultGroup {
  id: string
  name: string
  createdAt: string
  updatedAt: string
}

const Label = z.string().trim().min(1).max(200)

/** What a person or an agent decides about an entry, besides its value. */
const entryFields = {
  name: z.string().trim().min(1).max(LONGEST_ENTRY_NAME),
  /** "*" for a secret that several accounts share. */
  username: z.string().max(1000).optional(),
  /** The one website where it may be typed, as "https://example.com", or "*" for any. */
  origin: z.string().max(2048).optional(),
  /** Only agents of this project may use it. */
  projectId: z.string().min(1).max(200).optional(),
  groupId: z.uuid().optional(),
  /** It may be used only for these. None stand for all. */
  environments: z.array(Label).max(100),
  tags: z.array(Label).max(100),
  agentAllowed: z.boolean(),
}
export const VaultEntryFields = z.strictObject(entryFields)
export type VaultEntryFields = z.output<typeof VaultEntryFields>

const Value = z.string().min(1).max(LONGEST_SECRET)

/** An entry as it is stored. What a newer version has added stays. */
export const VaultEntry = z.looseObject({
  ...entryFields,
  id: z.uuid(),
  value: Value,
  /** The values that this one has replaced, the latest first. */
  earlier: z
    .array(z.looseObject({ value: Value, replacedAt: z.iso.datetime() }))
    .max(10)
    .optional(),
  createdAt: z.iso.datetime(),
  updatedAt: z.iso.datetime(),
})
export type VaultEntry = z.output<typeof VaultEntry>

/** An entry without anything secret. */
export interface VaultEntrySummary extends VaultEntryFields {
  id: string
  createdAt: string
  /** Moves on with every change. */
  updatedAt: string
}

export interface ListedVaultEntry extends VaultEntrySummary {
  /** When the earlier values were replaced, the latest first. */
  replacedAt: string[]
  /** By agents. Both are known for one day. */
  lastUsedAt?: string
  usesLast24h?: number
}

/** Sections of encrypted notes that can become entries. They can be imported once, within five minutes. */
export interface SopsPreview {
  id: string
  sections: { id: string; name: string; file: string }[]
}

/** Whoever is at the screen has to show first who they are: with "vault:identify". */
export interface IdentityNeeded {
  identityNeeded: true
}

const inWindow = { permission: LOCAL } as const
const EntryInput = z.strictObject({ id: z.uuid() })

export const VaultCreateInput = z.strictObject({
  password: z.string().min(SHORTEST_MASTER_PASSWORD).max(1024),
  /** Puts the vault aside that is there, for whoever can no longer open it. */
  replaces: z.boolean().optional(),
})

/** With `recovery`, the password is the recovery key. */
export const VaultUnlockInput = z.strictObject({ password: z.string().min(1).max(1024), recovery: z.boolean() })
export const VaultListInput = z.strictObject({ query: z.string().max(1000).optional() })

export const VaultUpsertInput = VaultEntryFields.extend({
  /** Of the entry that is changed. Without it there is a new one. */
  id: z.uuid().optional(),
  /** As the person saw the entry: a newer one is not overwritten. */
  expectedUpdatedAt: z.string().optional(),
  /** Without it an entry keeps its value. */
  value: Value.optional(),
})

export const VaultDeleteInput = EntryInput.extend({ expectedUpdatedAt: z.string().optional() })
export const VaultRevealInput = EntryInput
export const VaultCopyInput = EntryInput
export const VaultSetAgentAccessInput = z.strictObject({ ids: z.array(z.uuid()).max(5000), allowed: z.boolean() })
export const VaultGroupCreateInput = VaultGroup.pick({ name: true }).strict()
export const VaultGroupDeleteInput = EntryInput

export const VaultSopsPreviewInput = z.strictObject({ directory: z.string().min(1) })
export const VaultSopsImportInput = z.strictObject({ previewId: z.uuid(), ids: z.array(z.uuid()).min(1).max(5000) })

/** Everything here is for the window alone. */
export const vaultChannels = {
  'vault:status': channel(inWindow, z.undefined()).answers<VaultStatus>(),
  /** Answers the recovery key. */
  'vault:create': channel(inWindow, VaultCreateInput).answers<{ recoveryKey: string }>(),
  /**
   * Answers the recovery key of a new vault, or a renewed one, until the person has kept it: then nobody can read it again.
   */
  'vault:recoveryKey': channel(inWindow, z.undefined()).answers<string | null>(),
  'vault:keepRecoveryKey': channel(inWindow, z.undefined()).answers<void>(),
  /** Makes a new recovery key. The former one no longer opens the vault. */
  'vault:renewRecoveryKey': channel(inWindow, z.undefined()).answers<{ recoveryKey: string } | IdentityNeeded>(),
  'vault:unlock': channel(inWindow, VaultUnlockInput).answers<void>(),
  /** The next start asks for the password, too. */
  'vault:lock': channel(inWindow, z.undefined()).answers<void>(),
  'vault:list': channel(inWindow, VaultListInput).answers<ListedVaultEntry[]>(),
  'vault:upsert': channel(inWindow, VaultUpsertInput).answers<VaultEntrySummary>(),
  'vault:delete': channel(inWindow, VaultDeleteInput).answers<void>(),
  'vault:setAgentAccess': channel(inWindow, VaultSetAgentAccessInput).answers<{ updated: number }>(),
  /** Brings back the value that was replaced at this time. The present one is kept in its place. */
  'vault:restore': channel(inWindow, EntryInput.extend({ replacedAt: z.string() })).answers<VaultEntrySummary>(),
  /** Shows that the person is the vault's owner, for some minutes. */
  'vault:identify': channel(inWindow, VaultUnlockInput).answers<void>(),
  'vault:reveal': channel(inWindow, VaultRevealInput).answers<{ value: string } | IdentityNeeded>(),
  /** Puts the value on the clipboard, from where it disappears again. */
  'vault:copy': channel(inWindow, VaultCopyInput).answers<{ clearsInSeconds: number } | IdentityNeeded>(),
  'vault:groupList': channel(inWindow, z.undefined()).answers<VaultGroup[]>(),
  'vault:groupCreate': channel(inWindow, VaultGroupCreateInput).answers<VaultGroup>(),
  /** Deletes a group. Its entries stay, without one. */
  'vault:groupDelete': channel(inWindow, VaultGroupDeleteInput).answers<{ ungrouped: number }>(),
  /** Decrypts the notes in a folder with the person's `sops`. */
  'vault:sopsPreview': channel(inWindow, VaultSopsPreviewInput).answers<SopsPreview>(),
  'vault:sopsImport': channel(inWindow, VaultSopsImportInput).answers<{ imported: number }>(),
} satisfies ChannelArea<'vault'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof vaultChannels> {}
}
