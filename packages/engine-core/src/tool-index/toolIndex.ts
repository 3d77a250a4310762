import { formatError, withTimeout, type AgentTool } from '@loomdesk/engine-shared'
import type { BuiltinFamily } from '../tools/index.ts'
import { scoreToolDiscovery } from './scoreToolDiscovery.ts'
import {
  claimNames,
  describeBuiltinFamily,
  describeTool,
  toKey,
  type LateToolFamily,
  type SessionToolFamily,
  type ToolIndexEntry,
} from './toolIndexEntry.ts'

/** How long a search waits for the tools of others. An owner that is later is named instead. */
const LATE_FAMILY_MS = 2_000

interface ToolIndexOptions {
  builtin: readonly BuiltinFamily[]
  families?: readonly SessionToolFamily[]
  /** Asked for each search. */
  listLate?: () => readonly LateToolFamily[]
  /** Leaves out what the agent must not have. */
  limit?: (tools: readonly AgentTool[]) => readonly AgentTool[]
}

interface Listing {
  entries: readonly ToolIndexEntry[]
  /** What is missing among them, and why. */
  problems: readonly string[]
}

interface FullListing extends Listing {
  /** Why a name means nothing, since another owner has taken it in another letter case. */
  collisions: ReadonlyMap<string, string>
}

/** All tools that one agent has or could load. */
export class ToolIndex {
  readonly #options: ToolIndexOptions
  /** The owner of each name that is taken. */
  readonly #owners = new Map([['tool_search', 'core:tool_search']])
  readonly #own: readonly ToolIndexEntry[]
  /** As the last search has found them. */
  #known: readonly ToolIndexEntry[]

  /** Throws when two of the application's own tools have the same name. */
  constructor(options: ToolIndexOptions) {
    const { builtin, families = [] } = options
    this.#options = options
    const entries = builtin.map((family) => describeBuiltinFamily({ ...family, tools: this.#limit(family.tools) }))
    this.#own = [
      ...entries.filter(({ tools }) => tools.length > 0),
      ...families.flatMap((family) => this.#describeFamily(family)),
    ]
    const names = new Set<string>()
    for (const entry of this.#own) {
      if (names.has(entry.name)) throw new Error(`Session tool "${entry.name}" is constructed more than once.`)
      names.add(entry.name)
      const problem = claimNames(entry, this.#owners)
      if (problem) throw new Error(problem)
    }
    this.#known = this.#own
  }

  /** Answers what fits the query, the best first. */
  async search(query: string): Promise<Listing> {
    const { entries, problems } = await this.list()
    return { entries: rank(entries, toKey(query)), problems }
  }

  /** Finds the entry that a name means. Others are only asked where it is none of the application's own. */
  async find(name: string): Promise<ToolIndexEntry> {
    const own = findEntry(this.#own, name)
    if (own) return own
    const { entries, problems, collisions } = await this.list()
    const late = findEntry(entries, name)
    const exactName = name.trim()
    const collision = late?.name === exactName ? undefined : collisions.get(exactName)
    if (collision !== undefined) throw new Error(collision)
    if (late) return late
    throw new Error([`Deferred tool "${name}" is unavailable or disabled.`, ...problems].join('\n'))
  }

  /** Finds a tool by the name that agents call it by, without asking anybody. */
  findTool(toolName: string): AgentTool | undefined {
    return this.#known.flatMap(({ tools }) => tools).find(({ name }) => name === toolName)
  }

  /** Lists all entries, also those of owners that answer late. */
  async list(): Promise<FullListing> {
    const late = this.#options.listLate?.() ?? []
    const answers = await Promise.all(late.map((family) => this.#ask(family)))
    const entries = [...this.#own]
    const problems: string[] = []
    const collisions = new Map<string, string>()
    const owners = new Map(this.#owners)
    for (const answer of answers) {
      if (typeof answer === 'string') {
        problems.push(answer)
        continue
      }
      for (const entry of answer) {
        const problem = claimNames(entry, owners)
        if (problem === undefined) {
          entries.push(entry)
          continue
        }
        problems.push(problem)
        collisions.set(entry.name, problem)
      }
    }
    this.#known = entries
    return { entries, problems, collisions }
  }

  async #ask(family: LateToolFamily): Promise<readonly ToolIndexEntry[] | string> {
    try {
      const tools = await withTimeout(family.listTools(), LATE_FAMILY_MS, 'It has not answered yet.')
      return this.#describeFamily({ ...family, tools })
    } catch (error) {
      return `The tools of "${family.identity}" are missing: ${formatError(error)}`
    }
  }

  #describeFamily(family: SessionToolFamily): ToolIndexEntry[] {
    return this.#limit(family.tools).map((tool) => describeTool(tool, family))
  }

  #limit(tools: readonly AgentTool[]): readonly AgentTool[] {
    return this.#options.limit?.(tools) ?? tools
  }
}

/** By its own name, else by that of its owner or of one of its tools, or by an alias. */
function findEntry(entries: readonly ToolIndexEntry[], name: string): ToolIndexEntry | undefined {
  const isNamed = (value: string) => toKey(value) === toKey(name)
  // Two tools of one owner may differ in the case of their names alone.
  const named = entries.find((entry) => entry.name === name) ?? entries.find((entry) => isNamed(entry.name))
  if (named) return named
  const matches = entries.filter(({ id, headlessToolNames, aliases = [] }) =>
    [id, ...headlessToolNames, ...aliases].some(isNamed),
  )
  if (matches.length <= 1) return matches[0]
  throw new Error(`Ambiguous deferred tool "${name}" resolves to ${matches.map((entry) => entry.name).join(', ')}.`)
}

function rank(entries: readonly ToolIndexEntry[], query: string): readonly ToolIndexEntry[] {
  const scored = entries.flatMap((entry) => {
    const score = scoreToolDiscovery(entry, query)
    return score === undefined ? [] : [{ entry, score }]
  })
  if (scored.length > 0) return scored.toSorted((a, b) => a.score - b.score).map(({ entry }) => entry)
  // Whoever wants to "send" a message is happy to "post" one.
  const words = query.split(/\s+/)
  const countMisses = (entry: ToolIndexEntry) =>
    words.filter((word) => scoreToolDiscovery(entry, word) === undefined).length
  const misses = entries.map(countMisses)
  const fewest = Math.min(...misses)
  return fewest < words.length ? entries.filter((_, index) => misses[index] === fewest) : []
}
