import { getActiveEditingTool, overlay, type ToolFlags } from './toolConfiguration.ts'
import { BUILTIN_TOOL_FACTORY_REGISTRY, type ToolIndexDescriptor } from './toolFamilies.ts'
import {
  DEFAULT_MODEL_TOOL_ROUTING_RULES,
  resolveContextMode,
  resolveToolRoutingConfig,
  TOOL_NAME_TO_FLAG,
  ToolPresets,
  type ToolMode,
} from './toolPresets.ts'

/** For whom the catalogue is. A flag that is given counts more than the mode's preset and the model's routing. */
export interface ToolCatalogContext extends ToolFlags {
  mode?: unknown
  providerId?: string
  modelId?: string
  /** Ids of families that are switched off. */
  disabledToolIds?: ReadonlySet<string>
}

export interface ToolCatalogEntry extends ToolIndexDescriptor {
  defaultEnabled: boolean
}

export interface ToolIndexMetadata extends Pick<ToolIndexDescriptor, 'category' | 'permissions'> {
  availability: 'available' | 'unavailable'
  source: ToolSource
  /** Who the tool belongs to. */
  identity: string
}

export type ToolSource = 'core' | 'runtime' | 'session' | 'mcp' | 'plugin'

/** A tool of an MCP server or a plugin that the person admitted. */
export interface ExternalToolContribution extends Pick<ToolIndexDescriptor, 'category' | 'permissions'> {
  name: string
  source: 'mcp' | 'plugin'
  identity: string
  ready: boolean
  enabled: boolean
  revoked?: boolean
  inScope?: boolean
}

/** All families of built-in tools, those included that the context has switched off. */
export function getCoreBuiltinToolCatalog(context: ToolCatalogContext = {}): ToolCatalogEntry[] {
  const descriptors = getBuiltinToolFactoryDescriptors()
  validateToolIndexDescriptors(descriptors)
  return descriptors.map((descriptor) => buildCatalogEntry(descriptor, context))
}

function getBuiltinToolFactoryDescriptors(): ToolIndexDescriptor[] {
  return BUILTIN_TOOL_FACTORY_REGISTRY.map(({ descriptor }) => descriptor)
}

/** Finds the family to which an id, a tool's name or an alias belongs. */
export function findToolCatalogEntry(name: string, context: ToolCatalogContext = {}): ToolCatalogEntry | undefined {
  return getCoreBuiltinToolCatalog(context).find((entry) => namesOf(entry).some((own) => toKey(own) === toKey(name)))
}

function buildCatalogEntry(descriptor: ToolIndexDescriptor, context: ToolCatalogContext): ToolCatalogEntry {
  const entry = { ...descriptor, defaultEnabled: isEntryEnabledByDefault(descriptor, context) }
  if (descriptor.id !== 'editor') return entry
  const active = getActiveEditingTool(resolvePresetFlags(context).flags)
  const others = descriptor.headlessToolNames.filter((name) => name !== active)
  return { ...entry, headlessToolNames: [active], aliases: [...new Set([...(descriptor.aliases ?? []), ...others])] }
}

function isEntryEnabledByDefault({ id, headlessToolNames }: ToolIndexDescriptor, context: ToolCatalogContext): boolean {
  if (context.disabledToolIds?.has(id)) return false
  const { flags } = resolvePresetFlags(context)
  return headlessToolNames.some((name) => {
    const flag = TOOL_NAME_TO_FLAG.get(name)
    return flag !== undefined && flags[flag] === true
  })
}

function resolvePresetFlags(context: ToolCatalogContext): { mode: ToolMode; flags: ToolFlags } {
  const { mode: givenMode, providerId = '', modelId = '', disabledToolIds: _, ...given } = context
  const mode = resolveContextMode(givenMode)
  const routed = resolveToolRoutingConfig(providerId, modelId, mode, DEFAULT_MODEL_TOOL_ROUTING_RULES)
  return { mode, flags: overlay(ToolPresets[mode], routed, given) }
}

/**
 * What a list of tools says of one that is not loaded. Nothing for a tool that is unknown or not admitted, nor for one of
 * a session, which describes its tools itself.
 */
export function getToolIndexMetadata(
  name: string,
  source: ToolSource,
  context: ToolCatalogContext = {},
  contribution?: ExternalToolContribution,
): ToolIndexMetadata | undefined {
  if (source === 'session') return undefined
  if (source === 'mcp' || source === 'plugin') {
    const isThisTool = contribution?.name === name && contribution.source === source
    return isThisTool ? getContributionMetadata(contribution) : undefined
  }
  const entry = findToolCatalogEntry(name, context)
  if (!entry) return undefined
  const { id, category, permissions, defaultEnabled } = entry
  const isOff = context.disabledToolIds?.has(id) || (source === 'core' && !defaultEnabled)
  return { category, permissions, availability: isOff ? 'unavailable' : 'available', source, identity: id }
}

function getContributionMetadata(contribution: ExternalToolContribution): ToolIndexMetadata | undefined {
  const { identity, category, permissions, source, ready, enabled, revoked, inScope } = contribution
  if (identity === '' || !enabled || revoked || inScope === false) return undefined
  validateAuthorizedExternalContribution(contribution)
  return { category, permissions, availability: ready ? 'available' : 'unavailable', source, identity }
}

function validateAuthorizedExternalContribution(contribution: ExternalToolContribution): void {
  const { name, identity, permissions } = contribution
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

/** How well a family fits a search in lower case: 0 is best, nothing means not at all. */
export function scoreToolDiscovery(entry: ToolIndexDescriptor, query: string): 0 | 1 | 2 | 3 | 4 | undefined {
  const [id = '', ...names] = namesOf(entry).map((name) => name.toLowerCase())
  if (query === '' || id === query || names.includes(query)) return 0
  if (id.startsWith(query)) return 1
  if (id.includes(query)) return 2
  if (names.some((name) => name.startsWith(query))) return 1
  if (names.some((name) => name.includes(query))) return 2
  // The name of a tool, and not of one of these.
  if (query.includes('_') && !query.includes(' ')) return undefined

  const keywords = (entry.keywords ?? []).map((keyword) => keyword.toLowerCase())
  const words = query.split(' ').filter((word) => word !== '')
  const fits = (word: string) => keywords.some((keyword) => keyword.includes(word) || word.includes(keyword))
  if (words.every(fits)) return 3
  return entry.description.toLowerCase().includes(query) ? 4 : undefined
}

function namesOf({ id, headlessToolNames, aliases = [] }: ToolIndexDescriptor): string[] {
  return [id, ...headlessToolNames, ...aliases]
}

function toKey(name: string): string {
  return name.trim().toLowerCase()
}
