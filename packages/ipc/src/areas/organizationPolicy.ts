/*
 * Declares the settings through which a managed policy restricts an organisation's members, each
 * with a schema that checks its shape. Every one is made by `imposed`, which marks it as changed
 * by the organisation and as having to be valid. The small builders further down supply the
 * recurring list and map schemas, with messages that name the broken field. They are function
 * declarations, so the constants above them can call them while the module loads. The settings are
 * then gathered in one list, from which their types are merged into the contract.
 */
import { z } from 'zod'
import { setting, type SettingValues } from '../setting.ts'

/** What an organisation decides for its members. Nothing here has a value on a computer without a managed policy. */

/** What the members may use. */
export const identityGrants = imposed(
  'organization.identityGrants',
  z.object(
    {
      tools: grantedNames('tools'),
      environments: grantedNames('environments'),
      modes: grantedNames('modes'),
      roles: grantedNames('roles'),
      groups: grantedNames('groups'),
    },
    'Managed identity grants must be an object.',
  ),
)

export const allowedModels = imposed(
  'organization.allowedModels',
  z.array(z.string(), 'Managed model grants are unavailable.'),
)

/**
 * Has to stand before `gatewayPolicy`: `listOfTexts` reads it while that schema is being built,
 * and a `const` cannot be read before its line has run.
 */
const incompleteGateway = 'Managed gateway policy is incomplete.'

/**
 * All five fields are required, so a policy with `routes` but no `maxTokens` fails as a whole.
 */
export const gatewayPolicy = imposed(
  'organization.gatewayPolicy',
  z.object(
    {
      /** The id of the secret that opens a provider, by provider id. */
      credentialRefs: z.record(z.string(), z.unknown(), incompleteGateway),
      discoveryEndpoints: listOfTexts('providerId', 'url'),
      routes: listOfTexts('model', 'providerId', 'targetModel'),
      maxTokens: z.number(incompleteGateway),
      maxCostUsd: z.number(incompleteGateway),
    },
    'Managed gateway policy must be an object.',
  ),
)

export const allowedMcpServers = imposed('organization.allowedMCPServers', names('MCP', 'allowedMCPServers'))
export const deniedMcpServers = imposed('organization.deniedMCPServers', names('MCP', 'deniedMCPServers'))

export const allowedPlugins = imposed('organization.allowedPlugins', names('plugin', 'allowedPlugins'))
export const deniedPlugins = imposed('organization.deniedPlugins', names('plugin', 'deniedPlugins'))
export const pluginMinVersions = imposed('organization.pluginMinVersions', versionRanges('pluginMinVersions'))
export const pluginMaxVersions = imposed('organization.pluginMaxVersions', versionRanges('pluginMaxVersions'))
export const trustedPluginPublicKeys = imposed(
  'organization.trustedPluginPublicKeys',
  names('plugin', 'trustedPluginPublicKeys'),
)

export const maxEffort = imposed('organization.maxEffort', z.string())

export const dataHandling = imposed(
  'organization.dataHandling',
  z.object({
    /** "zdr" keeps nothing. */
    mode: z.string(),
    retentionDays: z.number(),
    auditEnabled: z.boolean(),
    deleteOnRevoke: z.boolean(),
    allowPromptStorage: z.boolean(),
  }),
)

/**
 * The `Settings` type below is derived from this list. A new setting has to be added here too, or
 * its key is missing from that type.
 */
export const organizationPolicySettings = [
  identityGrants,
  allowedModels,
  gatewayPolicy,
  allowedMcpServers,
  deniedMcpServers,
  allowedPlugins,
  deniedPlugins,
  pluginMinVersions,
  pluginMaxVersions,
  trustedPluginPublicKeys,
  maxEffort,
  dataHandling,
]

/** A malformed policy fails whoever asks, because skipping it would lift the restriction. */
function imposed<Name extends string, Schema extends z.ZodType>(key: `organization.${Name}`, schema: Schema) {
  return setting(key, { schema, changedBy: 'organization', mustBeValid: true })
}

function grantedNames(field: string) {
  const message = `Managed identity grants field "${field}" must be a string list.`
  // A blank entry such as "  " fails, but " dev " passes with its spaces kept, unlike in `names`.
  // An empty list is valid.
  return z.array(z.string(message).regex(/\S/, message), message)
}

function listOfTexts<Field extends string>(...fields: Field[]) {
  const text = z.string(incompleteGateway)
  // `Object.fromEntries` forgets which keys it was given, so the cast restores them.
  // `listOfTexts('providerId', 'url')` thus accepts entries whose `providerId` and `url` are both
  // strings.
  const shape = Object.fromEntries(fields.map((field) => [field, text])) as Record<Field, typeof text>
  return z.array(z.object(shape, incompleteGateway), incompleteGateway)
}

function names(subject: 'MCP' | 'plugin', field: string) {
  const message = `Managed ${subject} policy field "organization.${field}" must be a string list without blank entries.`
  // Trims before it measures: " files " becomes "files", and "  " becomes empty and fails the
  // list.
  return z.array(z.string(message).trim().min(1, message), message)
}

/** By plugin id, such as ">=1.2.0". */
function versionRanges(field: string) {
  const message = `Managed plugin policy field "organization.${field}" must be a non-empty string map.`
  const text = z.string(message).trim().min(1, message)
  // Keys and values are only checked for being non-blank. Whether a value is a usable version
  // range is not tested here.
  return z.record(text, text, message)
}

declare module '../contract.ts' {
  interface Settings extends SettingValues<(typeof organizationPolicySettings)[number]> {}
}
