import type { ChannelInput } from '@loomdesk/ipc'
import type { ListedVaultEntry } from '@loomdesk/ipc/areas/vault'

/** An entry as the person edits it. Texts are empty where there is nothing. */
export interface SecretFields {
  name: string
  username: string
  /** Empty to keep the one that is stored. */
  value: string
  website: string
  projectId: string
  groupId: string
  environments: readonly string[]
  /** Separated by commas. */
  tags: string
  agentAllowed: boolean
}

export function readFields(entry?: ListedVaultEntry): SecretFields {
  return {
    name: entry?.name ?? '',
    username: entry?.username ?? '',
    value: '',
    website: entry?.origin ?? '',
    projectId: entry?.projectId ?? '',
    groupId: entry?.groupId ?? '',
    environments: entry?.environments ?? [],
    tags: entry?.tags.join(', ') ?? '',
    agentAllowed: entry?.agentAllowed ?? false,
  }
}

/** Only for a website that `readWebsite` takes. */
export function toInput(fields: SecretFields, entry?: ListedVaultEntry): ChannelInput<'vault:upsert'> {
  const { name, username, value, website, projectId, groupId, environments, tags, agentAllowed } = fields
  const origin = readWebsite(website)
  return {
    ...(entry && { id: entry.id, expectedUpdatedAt: entry.updatedAt }),
    name: name.trim(),
    username,
    ...(value && { value }),
    ...(origin && { origin }),
    ...(projectId && { projectId }),
    ...(groupId && { groupId }),
    environments: [...environments],
    tags: tags
      .split(',')
      .map((tag) => tag.trim())
      .filter(Boolean),
    agentAllowed,
  }
}

/** The origin of an address as people copy or type it, or undefined for what is none. */
export function readWebsite(text: string): string | undefined {
  const address = text.trim()
  if (address === '' || address === '*') return address
  const url = URL.parse(address.includes('://') ? address : `https://${address}`)
  return url?.protocol === 'https:' && !url.username && !url.password ? url.origin : undefined
}
