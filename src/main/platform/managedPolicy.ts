// The settings that an organisation imposes. Settings sync stores its policy in the configuration; every function here
// reads it from the configuration it is given, so a changed policy holds from the next call on. A malformed policy
// fails the call, because skipping it would lift the restriction.

import { getSettingDefinition } from '@loomdesk/engine-core/settings-catalog'
import { isRecord, type JsonObject } from '@loomdesk/engine-shared'

/** From the weakest to the strongest. */
const policyLayerNames = ['device', 'user', 'project', 'organization', 'server'] as const

type PolicyLayerName = (typeof policyLayerNames)[number]

interface EffectiveSetting {
  value: unknown
  source: PolicyLayerName
}

/** By setting path. */
export type EffectiveSettings = Record<string, EffectiveSetting>

const POLICY_LAYERS_PATH = 'organization.policyLayers'

export function effectiveManagedSettings(config: JsonObject): EffectiveSettings {
  const fields = readPolicyFields(config)
  const layered = Object.entries(resolveEffectiveSettings(readPolicyLayers(fields))).filter(
    ([path]) => getSettingDefinition(path) !== undefined,
  )
  const direct = Object.entries(fields)
    .filter(([path]) => path !== POLICY_LAYERS_PATH)
    .filter(([path]) => getSettingDefinition(path)?.classification === 'organization-managed')
    .map(([path, value]): [string, EffectiveSetting] => [path, { value, source: 'organization' }])
  return Object.fromEntries([...layered, ...direct])
}

/** Lays the layers over one another: the strongest that names a setting decides it. */
function resolveEffectiveSettings(layers: Partial<Record<PolicyLayerName, JsonObject>>): EffectiveSettings {
  return Object.fromEntries(
    policyLayerNames.flatMap((source) =>
      Object.entries(layers[source] ?? {}).map(([path, value]) => [path, { value, source }]),
    ),
  )
}

/** The values that the policy imposes, by setting path. */
export function managedSettings(config: JsonObject): Record<string, unknown> {
  return Object.fromEntries(Object.entries(effectiveManagedSettings(config)).map(([path, { value }]) => [path, value]))
}

/** Refuses a change of a setting that the organisation imposes. */
export function assertNotManaged(key: string, config: JsonObject): void {
  // No policy can impose an unlisted key. Leaving before the policy is read keeps a malformed one replaceable.
  if (getSettingDefinition(key) === undefined) return
  if (Object.hasOwn(effectiveManagedSettings(config), key)) {
    throw new Error(`Tu organización gestiona el ajuste «${key}»: no se puede cambiar en este equipo.`)
  }
}

const identityGrantFields = ['tools', 'environments', 'modes', 'roles', 'groups'] as const

/** What the members of the organisation may use. */
export type IdentityGrants = Readonly<Record<(typeof identityGrantFields)[number], readonly string[]>>

export function effectiveManagedIdentityGrants(config: JsonObject): IdentityGrants | undefined {
  const grants = managedValue(config, 'organization.identityGrants')
  if (grants === undefined) return undefined
  if (!isRecord(grants)) throw new Error('Managed identity grants must be an object.')
  for (const field of identityGrantFields) {
    if (!isListOfNonBlankTexts(grants[field])) {
      throw new Error(`Managed identity grants field "${field}" must be a string list.`)
    }
  }
  return grants as IdentityGrants
}

export interface McpServerPolicy {
  allowedNames?: string[]
  deniedNames?: string[]
}

export function effectiveMcpServerPolicy(config: JsonObject): McpServerPolicy {
  const allowedNames = managedTexts(config, 'MCP', 'organization.allowedMCPServers')
  const deniedNames = managedTexts(config, 'MCP', 'organization.deniedMCPServers')
  return { ...(allowedNames && { allowedNames }), ...(deniedNames && { deniedNames }) }
}

export interface PluginTrustPolicy {
  /** Version ranges by plugin id. */
  minVersions?: Record<string, string>
  maxVersions?: Record<string, string>
  trustedPublicKeys?: string[]
}

export function effectiveManagedPluginTrustPolicy(config: JsonObject): PluginTrustPolicy | undefined {
  const minVersions = managedVersionRanges(config, 'organization.pluginMinVersions')
  const maxVersions = managedVersionRanges(config, 'organization.pluginMaxVersions')
  const trustedPublicKeys = managedTexts(config, 'plugin', 'organization.trustedPluginPublicKeys')
  if (!minVersions && !maxVersions && !trustedPublicKeys) return undefined
  return {
    ...(minVersions && { minVersions }),
    ...(maxVersions && { maxVersions }),
    ...(trustedPublicKeys && { trustedPublicKeys }),
  }
}

export interface ManagedGatewayPolicy {
  /** The id of the secret that opens a provider, by provider id. */
  readonly credentialRefs: JsonObject
  readonly discoveryEndpoints: readonly { readonly providerId: string; readonly url: string }[]
  readonly routes: readonly { readonly model: string; readonly providerId: string; readonly targetModel: string }[]
  readonly maxTokens: number
  readonly maxCostUsd: number
}

export function effectiveManagedGatewayPolicy(config: JsonObject): ManagedGatewayPolicy | undefined {
  const policy = managedValue(config, 'organization.gatewayPolicy')
  if (policy === undefined) return undefined
  if (!isRecord(policy)) throw new Error('Managed gateway policy must be an object.')
  const complete =
    isRecord(policy.credentialRefs) &&
    isListOfRecords(policy.discoveryEndpoints, ['providerId', 'url']) &&
    isListOfRecords(policy.routes, ['model', 'providerId', 'targetModel']) &&
    typeof policy.maxTokens === 'number' &&
    typeof policy.maxCostUsd === 'number'
  if (!complete) throw new Error('Managed gateway policy is incomplete.')
  return policy as unknown as ManagedGatewayPolicy
}

/** The provider and model that really answer for a model of the organisation. Without a list of models none does. */
export function resolveManagedModelRoute(
  providerId: string,
  modelId: string,
  config: JsonObject,
): { providerId: string; modelId: string } {
  const allowedModels = managedValue(config, 'organization.allowedModels')
  if (!Array.isArray(allowedModels) || !allowedModels.every((model) => typeof model === 'string')) {
    throw new Error('Managed model grants are unavailable.')
  }
  if (!allowedModels.includes(modelId)) throw new Error(`Model "${modelId}" is denied by managed policy.`)

  const gateway = effectiveManagedGatewayPolicy(config)
  const route = gateway?.routes.find(({ model }) => model === modelId)
  if (!gateway || !route) return { providerId, modelId }
  if (!Object.hasOwn(gateway.credentialRefs, route.providerId) || !gateway.credentialRefs[route.providerId]) {
    throw new Error(`Managed gateway route for "${modelId}" has no credential reference.`)
  }
  return { providerId: route.providerId, modelId: route.targetModel }
}

function readPolicyFields(config: JsonObject): JsonObject {
  const base = isRecord(config.settingsSync) ? config.settingsSync.base : undefined
  if (!isRecord(base) || base.managedPolicy !== true || base.fields === undefined) return {}
  if (!isRecord(base.fields)) throw new Error('Managed policy fields must be an object.')
  return base.fields
}

function readPolicyLayers(fields: JsonObject): Partial<Record<PolicyLayerName, JsonObject>> {
  const layers = fields[POLICY_LAYERS_PATH]
  if (layers === undefined) return {}
  if (!isRecord(layers)) throw new Error('Managed policy layers must be an object.')
  for (const name of policyLayerNames) {
    if (layers[name] !== undefined && !isRecord(layers[name])) {
      throw new Error(`Managed policy layer "${name}" must be an object.`)
    }
  }
  return layers
}

function managedValue(config: JsonObject, path: string): unknown {
  return effectiveManagedSettings(config)[path]?.value
}

function managedTexts(config: JsonObject, subject: 'MCP' | 'plugin', path: string): string[] | undefined {
  const texts = managedValue(config, path)
  if (texts === undefined) return undefined
  if (!isListOfNonBlankTexts(texts)) {
    throw new Error(`Managed ${subject} policy field "${path}" must be a string list without blank entries.`)
  }
  return texts.map((text) => text.trim())
}

function managedVersionRanges(config: JsonObject, path: string): Record<string, string> | undefined {
  const ranges = managedValue(config, path)
  if (ranges === undefined) return undefined
  if (!isRecord(ranges) || !Object.entries(ranges).flat().every(isNonBlankText)) {
    throw new Error(`Managed plugin policy field "${path}" must be a non-empty string map.`)
  }
  return Object.fromEntries(Object.entries(ranges).map(([id, range]) => [id.trim(), String(range).trim()]))
}

function isNonBlankText(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== ''
}

function isListOfNonBlankTexts(value: unknown): value is readonly string[] {
  return Array.isArray(value) && value.every(isNonBlankText)
}

function isListOfRecords(value: unknown, textFields: readonly string[]): boolean {
  return (
    Array.isArray(value) &&
    value.every((entry) => isRecord(entry) && textFields.every((field) => typeof entry[field] === 'string'))
  )
}
