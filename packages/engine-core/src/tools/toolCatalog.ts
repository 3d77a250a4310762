import { getActiveEditingTool, type ToolFlags } from './toolConfiguration.ts'
import { BUILTIN_TOOL_FACTORY_REGISTRY, type ToolIndexDescriptor } from './toolFamilies.ts'

/** All families of built-in tools. What edits files is named as the model knows it, and found by its other name too. */
export function getCoreBuiltinToolCatalog(flags: ToolFlags = {}): ToolIndexDescriptor[] {
  const descriptors = BUILTIN_TOOL_FACTORY_REGISTRY.map(({ descriptor }) => descriptor)
  validateToolIndexDescriptors(descriptors)
  const active = getActiveEditingTool(flags)
  return descriptors.map((descriptor) => {
    if (descriptor.id !== 'editor') return descriptor
    const aliases = descriptor.headlessToolNames.filter((name) => name !== active)
    return { ...descriptor, headlessToolNames: [active], aliases }
  })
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
