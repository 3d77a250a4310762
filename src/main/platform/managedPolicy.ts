// The settings that an organisation imposes. Settings sync stores its policy in the configuration; every function here
// reads it from the configuration it is given, so a changed policy holds from the next call on. A malformed policy fails the
// call, because skipping it would lift the restriction.

import { isRecord, type JsonObject } from '@loomdesk/engine-shared'
import { localizedError, type Setting } from '@loomdesk/ipc'

/** From the weakest to the strongest. */
const policyLayerNames = ['device', 'user', 'project', 'organization', 'server'] as const

type PolicyLayerName = (typeof policyLayerNames)[number]

export interface ImposedValue {
  value: unknown
  source: PolicyLayerName
}

const POLICY_LAYERS_PATH = 'organization.policyLayers'

/**
 * What the policy says of a setting. It can decide what belongs to the organisation, and through its layers also what travels
 * between a person's computers.
 */
export function getImposedValue({ key, changedBy, travels }: Setting, config: JsonObject): ImposedValue | undefined {
  const isOfOrganization = changedBy === 'organization'
  // Leaving before the policy is read keeps a malformed one replaceable.
  if (!isOfOrganization && !travels) return undefined
  const { direct, layered } = readPolicy(config)
  if (isOfOrganization && Object.hasOwn(direct, key)) return { value: direct[key], source: 'organization' }
  return Object.hasOwn(layered, key) ? layered[key] : undefined
}

/** Refuses a change of a setting that the organisation decides. */
export function assertNotManaged(setting: Setting, config: JsonObject): void {
  if (setting.changedBy !== 'organization' && !getImposedValue(setting, config)) return
  const { key } = setting
  const message = `Tu organización gestiona el ajuste «${key}»: no se puede cambiar en este equipo.`
  throw localizedError(message, 'config.managed', { key })
}

/** All that the policy names, to tell whether it has changed. */
export function listImposedValues(config: JsonObject): JsonObject {
  try {
    const { direct, layered } = readPolicy(config)
    return { ...layered, ...direct }
  } catch {
    return {}
  }
}

interface Policy {
  direct: JsonObject
  /** The strongest layer that names a setting decides it. */
  layered: Readonly<Record<string, ImposedValue>>
}

function readPolicy(config: JsonObject): Policy {
  const base = isRecord(config.settingsSync) ? config.settingsSync.base : undefined
  if (!isRecord(base) || base.managedPolicy !== true || base.fields === undefined) return { direct: {}, layered: {} }
  if (!isRecord(base.fields)) throw new Error('Managed policy fields must be an object.')
  const { [POLICY_LAYERS_PATH]: layers = {}, ...direct } = base.fields
  if (!isRecord(layers)) throw new Error('Managed policy layers must be an object.')
  const layered = policyLayerNames.flatMap((source) => {
    const layer = layers[source] === undefined ? {} : layers[source]
    if (!isRecord(layer)) {
      throw new Error(`Managed policy layer "${source}" must be an object.`)
    }
    return Object.entries(layer).map(([path, value]): [string, ImposedValue] => [path, { value, source }])
  })
  return { direct, layered: Object.fromEntries(layered) }
}
