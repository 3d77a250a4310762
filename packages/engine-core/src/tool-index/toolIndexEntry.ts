import { believe, type AgentTool, type ToolEffect } from '@loomdesk/engine-shared'
import type { BuiltinFamily, ToolIndexDescriptor, ToolPermission } from '../tools/index.ts'

/** Tools that belong together, as the application gives them to its sessions. */
export interface SessionToolFamily {
  /** Stored with each session that has loaded one of the tools, so it stays as it is. For example "project_checklists". */
  identity: string
  category: ToolIndexDescriptor['category']
  tools: readonly AgentTool[]
  /** What they need, where their declarations cannot say it. */
  permissions?: readonly ToolPermission[]
  /** The agent has them from its first request on. Others wait until it looks for them, which keeps its requests small. */
  isAlwaysLoaded?: boolean
}

/** The tools of an owner that answers late, fails or changes, such as an MCP server. */
export interface LateToolFamily extends Omit<SessionToolFamily, 'isAlwaysLoaded' | 'tools'> {
  listTools: () => Promise<readonly AgentTool[]>
  /** People take its tools away by themselves. A session goes on without them, and nobody is told. */
  isLoose?: true
}

export type ToolSource = 'core' | 'session' | 'mcp' | 'plugin'

/** What an agent finds, and loads as a whole: one tool, or a family of built-in ones. Its `id` says whose it is. */
export interface ToolIndexEntry extends ToolIndexDescriptor {
  name: string
  source: ToolSource
  tools: readonly AgentTool[]
}

/** What a program shows of an entry. */
export interface DeferredTool extends Omit<ToolIndexEntry, 'tools'> {
  /** Whose it is. */
  identity: string
  availability: 'available'
}

export function describeBuiltinFamily(family: BuiltinFamily): ToolIndexEntry {
  return { ...family, name: family.id, headlessToolNames: family.tools.map(({ name }) => name), source: 'core' }
}

/** Follows from the tool alone, so that nobody describes it twice. */
export function describeTool(
  tool: AgentTool,
  { identity, category, permissions = listPermissions(tool) }: Omit<SessionToolFamily, 'tools'>,
): ToolIndexEntry {
  const { name, description } = tool
  return {
    id: identity,
    name,
    description,
    category,
    permissions,
    headlessToolNames: [name],
    source: findSource(tool),
    tools: [tool],
  }
}

function findSource({ declaration }: AgentTool): ToolSource {
  const [kind] = declaration?.owner.split(':') ?? []
  return kind === 'mcp' || kind === 'plugin' ? kind : 'session'
}

const PERMISSIONS: Record<ToolEffect, readonly ToolPermission[]> = {
  read: ['workspace.read'],
  write: ['workspace.write'],
  network: ['network.read'],
  run: ['workspace.read', 'workspace.write', 'network.read'],
}

/** A tool that does not say what it does may do anything. */
function listPermissions({ declaration }: AgentTool): ToolPermission[] {
  const { effects } = believe(declaration)
  const listed: readonly ToolEffect[] = Array.isArray(effects) ? effects : ['run']
  return [...new Set(['read' as const, ...listed].flatMap((effect) => PERMISSIONS[effect]))]
}

/**
 * Claims the names of an entry for its owner. Where another owner has one of them, it claims none and answers why. Letter
 * case makes no difference, since models are careless with it.
 */
export function claimNames(entry: ToolIndexEntry, owners: Map<string, string>): string | undefined {
  const { id, name, headlessToolNames, aliases = [], source } = entry
  const owner = `${source}:${id}`
  const claims: [kind: string, value: string][] = [
    ['id', id],
    ['executable name', name],
    ...headlessToolNames.map((value): [string, string] => ['headless tool name', value]),
    ...aliases.map((value): [string, string] => ['alias', value]),
  ]
  for (const [kind, value] of claims) {
    const earlier = owners.get(toKey(value))
    if (earlier !== undefined && earlier !== owner) {
      return `Ambiguous deferred tool "${value}" (${kind}) is claimed by ${earlier} and ${owner}.`
    }
  }
  for (const [, value] of claims) owners.set(toKey(value), owner)
  return undefined
}

export function toKey(name: string): string {
  return name.trim().toLowerCase()
}
