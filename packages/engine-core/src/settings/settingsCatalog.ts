// The closed list of settings that may leave a machine. It imports nothing, so that the lowest layers can read it.

/**
 * `personal`: a person's own choice, wanted on every machine they use. `organization-managed`: set by an organisation's
 * policy alone. `credential` and `machine` never travel: they open accounts, or describe and protect one computer.
 */
export type SettingClassification = 'personal' | 'organization-managed' | 'credential' | 'machine'

export type MergeStrategy = 'set' | 'value'

export interface SettingDefinition {
  /** The key in `config.json`. */
  readonly path: string
  readonly classification: SettingClassification
  /** Whether a change made here is sent to the person's other machines. */
  readonly syncable: boolean
  /** Lists whose entries of both sides are kept when both changed; everything else is one value. */
  readonly merge?: 'set'
}

export const SETTINGS_ALLOWLIST: readonly SettingDefinition[] = [
  personal('language'),
  personal('globalInstructions'),
  personal('workspace.keybindings'),
  personal('git.authorName'),
  personal('git.authorEmail'),
  personal('git.coAuthoredBy'),
  personal('git.coAuthoredByTrailer'),
  personal('git.commitTemplate'),
  personal('documents.rules', 'set'),
  personal('memory.enabled'),
  personal('memory.teamEnabled'),
  managed('organization.allowedModels'),
  managed('organization.allowedPlugins'),
  managed('organization.deniedPlugins'),
  managed('organization.allowedMCPServers'),
  managed('organization.deniedMCPServers'),
  managed('organization.identityGrants'),
  managed('organization.gatewayPolicy'),
  managed('organization.dataHandling'),
  managed('organization.maxEffort'),
  managed('organization.policyLayers'),
  managed('organization.pluginMinVersions'),
  managed('organization.pluginMaxVersions'),
  managed('organization.trustedPluginPublicKeys'),
]

/** Keys, and all keys below them, that must never become syncable. */
const deniedFamilies = {
  credential: ['auth', 'providers', 'remoteConfig', 'vaultSync'],
  machine: [
    // What agents may do without asking is decided on each machine, never by a message from outside.
    'defaultMode',
    'permissions',
    'preview',
    'background',
    'logLevel',
    'memory.directory',
    'remote',
    'settingsSync',
    'sidebar',
    'support',
    'team',
    'ui.zoom',
    'updates',
  ],
} satisfies Partial<Record<SettingClassification, string[]>>

const definitions = new Map(SETTINGS_ALLOWLIST.map((definition) => [definition.path, definition]))

export function getSettingDefinition(path: string): SettingDefinition | undefined {
  return definitions.get(path)
}

/** What kind of setting a key is, also for keys that are left out of the list on purpose. */
export function classifySetting(path: string): SettingClassification | undefined {
  const belongsTo = (family: string) => path === family || path.startsWith(`${family}.`)
  if (deniedFamilies.credential.some(belongsTo)) return 'credential'
  if (deniedFamilies.machine.some(belongsTo)) return 'machine'
  return getSettingDefinition(path)?.classification
}

/** Whether a key may stand in a document that is exchanged with the settings server. */
export function isExplicitlySyncable(path: string): boolean {
  const definition = getSettingDefinition(path)
  return definition !== undefined && (definition.syncable || definition.classification === 'organization-managed')
}

export function getMergeStrategy(path: string): MergeStrategy {
  return getSettingDefinition(path)?.merge ?? 'value'
}

function personal(path: string, merge?: 'set'): SettingDefinition {
  return { path, classification: 'personal', syncable: true, ...(merge && { merge }) }
}

function managed(path: string): SettingDefinition {
  return { path, classification: 'organization-managed', syncable: false }
}
