import { getActiveEditingTool, overlay, type ToolFlags } from './toolConfiguration.ts'
import { BUILTIN_TOOL_FACTORY_REGISTRY, type ToolIndexDescriptor } from './toolFamilies.ts'
import {
  DEFAULT_MODEL_TOOL_ROUTING_RULES,
  isToolOn,
  resolveContextMode,
  resolveToolRoutingConfig,
  type ToolMode,
  ToolPresets,
} from './toolPresets.ts'

/** For whom tools are described. What it leaves out counts as "act" and as no model in particular. */
export interface ToolCatalogContext extends Pick<ToolFlags, 'enableLsp' | 'enableNotebook'> {
  mode?: unknown
  providerId?: string
  modelId?: string
  /** Families that are switched off. */
  disabledToolIds?: ReadonlySet<string>
}

export interface ToolCatalogEntry extends ToolIndexDescriptor {
  defaultEnabled: boolean
}

/** What the engine's tools depend on where a session brings no rules of its own. */
export function resolvePresetFlags({
  mode: givenMode,
  providerId = '',
  modelId = '',
  enableLsp,
  enableNotebook,
}: ToolCatalogContext = {}): { mode: ToolMode; flags: ToolFlags } {
  const mode = resolveContextMode(givenMode)
  const routing = resolveToolRoutingConfig(providerId, modelId, mode, DEFAULT_MODEL_TOOL_ROUTING_RULES)
  return { mode, flags: overlay<ToolFlags>(ToolPresets[mode], routing, { enableLsp, enableNotebook }) }
}

/** All families of built-in tools, also those that are switched off. */
export function getCoreBuiltinToolCatalog(context: ToolCatalogContext = {}): ToolCatalogEntry[] {
  const { flags } = resolvePresetFlags(context)
  return describeFamilies(flags).map((family) => {
    const isOn = [...family.headlessToolNames, ...(family.aliases ?? [])].some((name) => isToolOn(name, flags))
    return { ...family, defaultEnabled: isOn && !context.disabledToolIds?.has(family.id) }
  })
}

/**
 * Describes the families for the flags of a session. The editing tool is named as the model knows it, and found by its other
 * name, too.
 */
export function describeFamilies(flags: ToolFlags): ToolIndexDescriptor[] {
  const descriptors = BUILTIN_TOOL_FACTORY_REGISTRY.map(({ descriptor }) => descriptor)
  validateToolIndexDescriptors(descriptors)
  const active = getActiveEditingTool(flags)
  return descriptors.map((descriptor) => {
    if (descriptor.id !== 'editor') return descriptor
    const aliases = descriptor.headlessToolNames.filter((name) => name !== active)
    return { ...descriptor, headlessToolNames: [active], aliases }
  })
}

/** Finds the family of a tool by its own name or by one of the tool, in any letter case. */
export function findToolCatalogEntry(name: string, context: ToolCatalogContext = {}): ToolCatalogEntry | undefined {
  return getCoreBuiltinToolCatalog(context).find(({ id, headlessToolNames, aliases = [] }) =>
    [id, ...headlessToolNames, ...aliases].some((known) => toKey(known) === toKey(name)),
  )
}

/** A tool of an MCP server or a plugin that a person has let in. */
export interface ExternalToolContribution extends Pick<ToolIndexDescriptor, 'category' | 'permissions'> {
  name: string
  source: 'mcp' | 'plugin'
  /** Whose it is. */
  identity: string
  ready: boolean
  enabled: boolean
  revoked?: boolean
  inScope?: boolean
}

export interface ToolIndexMetadata extends Pick<ToolIndexDescriptor, 'category' | 'permissions'> {
  availability: 'available' | 'unavailable'
  source: string
  identity: string
}

/** What stands beside a tool in a list. Nothing for one that is unknown or not let in, and for those of sessions, which say it. */
export function getToolIndexMetadata(
  name: string,
  source: 'core' | 'mcp' | 'plugin' | 'runtime' | 'session',
  context: ToolCatalogContext = {},
  contribution?: ExternalToolContribution,
): ToolIndexMetadata | undefined {
  if (source === 'session') return undefined
  if (source === 'mcp' || source === 'plugin') {
    const isAdmitted = contribution?.enabled === true && !contribution.revoked && contribution.inScope !== false
    if (!isAdmitted || contribution.name !== name || contribution.source !== source) return undefined
    validateAuthorizedExternalContribution(contribution)
    const { category, permissions, ready, identity } = contribution
    return { category, permissions, availability: ready ? 'available' : 'unavailable', source, identity }
  }
  const entry = findToolCatalogEntry(name, context)
  if (!entry) return undefined
  const { id: identity, category, permissions, defaultEnabled } = entry
  const isOff = context.disabledToolIds?.has(identity) || (source === 'core' && !defaultEnabled)
  return { category, permissions, availability: isOff ? 'unavailable' : 'available', source, identity }
}

export function validateAuthorizedExternalContribution({
  name,
  identity,
  permissions,
}: ExternalToolContribution): void {
  if (name.trim() === '') throw new Error('External tool contribution is missing its name.')
  if (identity.trim() === '') throw new Error(`External tool "${name}" is missing its identity.`)
  if (permissions.length === 0) throw new Error(`External tool "${name}" is missing permissions.`)
}

/** Throws when a name would lead to two families, or a family is not described. */
export function validateToolIndexDescriptors(descriptors: readonly ToolIndexDescriptor[]): void {
  const ids = new Set<string>()
  const claims = new Map<string, { kind: string; owner: ToolIndexDescriptor }>()
  for (const owner of descriptors) {
    const id = owner.id.trim()
    if (id === '') throw new Error('Tool index descriptor is missing its id.')
    if (owner.description.trim() === '') throw new Error(`Tool index descriptor "${id}" is missing its description.`)
    if (owner.permissions.length === 0) throw new Error(`Tool index descriptor "${id}" is missing permissions.`)
    if (ids.has(toKey(id))) throw new Error(`Duplicate tool index descriptor "${id}".`)
    ids.add(toKey(id))

    const names: [kind: string, value: string][] = [
      ['id', id],
      ...owner.headlessToolNames.map((name): [string, string] => ['headless tool name', name]),
      ...(owner.aliases ?? []).map((name): [string, string] => ['alias', name]),
    ]
    for (const [kind, name] of names) {
      const value = name.trim()
      if (value === '') throw new Error(`Tool index descriptor "${id}" has an empty ${kind}.`)
      const earlier = claims.get(toKey(value))
      if (earlier && earlier.owner !== owner) {
        const claim = `${earlier.kind} from descriptor "${earlier.owner.id}"`
        throw new Error(`Tool index ${kind} "${value}" collides with ${claim}.`)
      }
      if (!earlier) claims.set(toKey(value), { kind, owner })
    }
  }
}

function toKey(name: string): string {
  return name.trim().toLowerCase()
}
