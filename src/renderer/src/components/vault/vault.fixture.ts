/*
 * Sample group and entries for showing the vault without a real one. All times are the same fixed
 * text, so what is derived from the data itself does not vary between runs.
 */
import type { ListedVaultEntry, VaultGroup } from '@loomdesk/ipc/areas/vault'

const time = '2027-01-02T10:00:00.000Z'
/**
 * Pads the number to the 12 digits of a UUID's last part: 11 ends in `000000000011`.
 */
const id = (index: number) => `00000000-0000-4000-8000-${String(index).padStart(12, '0')}`

export const work: VaultGroup = { id: id(1), name: 'Work', createdAt: time, updatedAt: time }

/**
 * The given fields come last and so replace the defaults.
 */
const describe = (index: number, fields: Partial<ListedVaultEntry>): ListedVaultEntry => ({
  id: id(index),
  name: 'Mail',
  environments: [],
  tags: [],
  agentAllowed: true,
  createdAt: time,
  updatedAt: time,
  replacedAt: [],
  ...fields,
})

export const entries: readonly ListedVaultEntry[] = [
  describe(11, {
    name: 'Deploy key of the corner shop, for the server in the other building that nobody ever restarts',
    groupId: work.id,
    environments: ['prod'],
    usesLast24h: 3,
    lastUsedAt: time,
  }),
  describe(12, { username: 'ada@example.com', origin: 'https://mail.example.com', replacedAt: [time] }),
  describe(13, { name: 'Router', username: 'admin', agentAllowed: false }),
]
