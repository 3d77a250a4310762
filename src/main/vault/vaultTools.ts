/*
 * Gives agents three tools for the vault: listing without values, deleting, and importing from
 * encrypted files. Each call opens the vault afresh through `openVault`, which fails with advice
 * for the user when the vault is missing or locked. Deleting and importing first work out what
 * would happen, show that to the person, and write after the answer. As the vault can change
 * during the wait, both guard against acting on an outdated view.
 */
import type { SessionToolFamily } from '@loomdesk/engine-core/tool-index'
import { type AgentToolContext, createTool, type ToolDeclaration } from '@loomdesk/engine-shared'
import { z } from 'zod'
import { type ApprovalGate, confirmStep } from '../approvals/index.ts'
import { readCredentials } from './credentials.ts'
import { isSameText } from './vaultEntries.ts'
import type { VaultStore } from './vaultStore.ts'

interface Needs {
  /** The vault of the account that is signed in now. */
  current(): VaultStore
  approvals: Pick<ApprovalGate, 'approve'>
}

/**
 * Shared by the tools that write, and passed on to `confirmStep`. They ask on their own because
 * what the person should see, such as the names of the entries, is known only after the vault or
 * the folder has been read.
 */
const asking: ToolDeclaration = {
  owner: 'application',
  effects: ['write'],
  targets: () => [],
  asks: 'itself',
  waitsForPerson: true,
}

/**
 * The tools with which an agent looks after the vault: it sees what there is, deletes what is old, and brings in
 * encrypted files.
 */
export function createVaultTools({ current, approvals }: Needs): SessionToolFamily {
  /** The vault with its entries by the names that agents know them by. */
  const openVault = (query?: string) => {
    const vault = current()
    const { exists, locked } = vault.status()
    if (!exists) throw new Error("Loom's vault does not exist yet. Ask the user to create it in Settings → Vault.")
    if (locked) throw new Error("Loom's vault is locked. Ask the user to unlock it in Settings → Vault.")
    const groups = vault.listGroups()
    // A key is "CI / token" for an entry in a group and "token" for one without. Deletion compares
    // these keys exactly, so both tools have to build them here. The query narrows the entries but
    // not the groups.
    const entries = vault.list(query).map((entry) => {
      const group = groups.find(({ id }) => id === entry.groupId)
      return { ...entry, group, key: group ? `${group.name} / ${entry.name}` : entry.name }
    })
    return { vault, groups, entries }
  }
  // The callers write right after awaiting this and look at no result, so a denial has to arrive
  // as a thrown error.
  const confirm = (toolName: string, input: object, context: AgentToolContext, refusal: string) =>
    confirmStep(approvals, context, { toolName, declaration: asking, input, refusal, canRepeat: true })
  return {
    identity: 'vault',
    category: 'workspace',
    tools: [
      createTool({
        name: 'loom_vault_list',
        description:
          "List all entries of the user's vault with their groups, also those that you may not use. Never their values.",
        inputSchema: z.object({ query: z.string().optional(), group: z.string().optional() }),
        declaration: { owner: 'application', effects: ['read'], targets: () => [], parallel: true },
        async execute({ query, group: wanted }) {
          const { groups, entries } = openVault(query)
          // The filter applies to the entries alone; the answer still names the groups that do not
          // match.
          const shown = entries.filter(({ group }) => wanted === undefined || isSameText(group?.name, wanted))
          return {
            entries: shown.map(({ key, username, origin, tags, agentAllowed }) => ({
              name: key,
              ...(username && { username }),
              ...(origin && { origin }),
              tags,
              agentAllowed,
            })),
            groups: groups.map(({ name }) => name),
          }
        },
      }),
      createTool({
        name: 'loom_vault_delete',
        description:
          "Delete entries of the user's vault by the names that loom_vault_list gives, or all of a group. The user confirms it.",
        inputSchema: z.object({
          names: z.array(z.string()).optional(),
          group: z.string().optional(),
          deleteGroup: z.boolean().optional().describe('True to delete the group as well.'),
        }),
        declaration: asking,
        maxRetries: 0,
        async execute({ names, group: wanted, deleteGroup = false }, context) {
          if (!names && wanted === undefined) throw new Error('delete requires names or group.')
          const { vault, groups, entries } = openVault()
          const group = groups.find(({ name }) => isSameText(name, wanted))
          if (wanted !== undefined && !group) throw new Error(`No vault group named "${wanted}".`)
          // Names are looked up in the whole vault, not just in the wanted group. The message
          // lists at most 20 of the unknown ones.
          const unknown = names?.filter((name) => !entries.some(({ key }) => key === name)) ?? []
          if (unknown.length > 0) {
            const listed = unknown.slice(0, 20).join(', ')
            throw new Error(`Not in the vault: ${listed}. Use loom_vault_list to get exact names.`)
          }
          // Names and group together narrow the choice. An existing "twin" outside the group "CI",
          // asked for with that group, is not chosen, and the answer is 0 deleted.
          const chosen = entries.filter(
            ({ key, groupId }) => (!names || names.includes(key)) && (!group || groupId === group.id),
          )
          // Looked for among the chosen entries, so a group can tell two of the same name apart.
          // Without names there is no such check, as the whole group is meant.
          const twin = names?.find((name) => chosen.filter(({ key }) => key === name).length > 1)
          if (twin !== undefined) {
            throw new Error(`Several entries are called "${twin}". Ask the user to delete the right one.`)
          }
          const goneGroup = deleteGroup ? group : undefined
          // An empty group can still be deleted, so this returns early only when no group is to go
          // either.
          if (chosen.length === 0 && !goneGroup) return { deleted: 0 }
          const keys = chosen.map(({ key }) => key)
          const shown = { delete: chosen.length, names: keys, ...(goneGroup && { deleteGroup: goneGroup.name }) }
          await confirm('loom_vault_delete', shown, context, 'Vault deletion denied')
          // The entries are handed over as they were read before the question, so that `deleteAll`
          // can refuse those changed since. They go before the group: a failure here leaves the
          // group in place, and the other way round `deleteGroup` would first alter the entries.
          // Entries of the group that were not named stay, without a group.
          await vault.deleteAll(chosen)
          if (goneGroup) await vault.deleteGroup(goneGroup.id)
          return { deleted: chosen.length, names: keys, ...(goneGroup && { deletedGroup: goneGroup.name }) }
        },
      }),
      createTool({
        name: 'loom_vault_import',
        description:
          "Import the passwords and keys of a folder with files encrypted by SOPS (.enc.md, .enc.json) into the user's vault. You see no values, and can use none until the user allows it.",
        inputSchema: z.object({ directory: z.string().min(1).describe('An absolute path.') }),
        declaration: asking,
        maxRetries: 0,
        async execute({ directory }, context) {
          const { vault } = openVault()
          // Remembered before the files are read and the person is asked, and compared after the
          // approval, so the import does not go into a vault in another state than at the start.
          const { generation } = vault
          const found = await readCredentials(directory)
          // Without credentials there is nothing to ask about, and `importEntries` would refuse an
          // empty list.
          if (found.length === 0) return { imported: 0, names: [] }
          const names = found.map(({ group, name }) => `${group} / ${name}`)
          await confirm('loom_vault_import', { directory, names }, context, 'Vault import denied')
          if (vault.generation !== generation) throw new Error('Vault changed or was locked. Start the import again.')
          const groupIds = new Map(vault.listGroups().map(({ id, name }) => [name.toLocaleLowerCase(), id]))
          // Existing groups are reused whatever their case. If the files bring both "CI" and "ci",
          // the set keeps both, but the second finds the id that the first has just stored. The
          // calls run one after another for that reason.
          for (const name of new Set(found.map(({ group }) => group))) {
            const key = name.toLocaleLowerCase()
            if (!groupIds.has(key)) groupIds.set(key, (await vault.createGroup(name)).id)
          }
          // The loop above has covered each group that was found, so the lookup of `groupId` finds
          // an id for each entry.
          await vault.importEntries(
            found.map(({ name, group, value, username }) => ({
              name,
              value,
              ...(username && { username }),
              groupId: groupIds.get(group.toLocaleLowerCase()),
              environments: [],
              tags: ['imported', 'sops'],
              agentAllowed: false,
            })),
          )
          return { imported: found.length, names }
        },
      }),
    ],
  }
}
