/** Whose a tool is. Only the application's own tools are believed, and a lasting permission holds for one owner. */
export type ToolOwner = 'application' | `mcp:${string}` | `plugin:${string}` | 'unknown'

/** "run" starts programs or agents, which may do all the rest. */
export type ToolEffect = 'read' | 'write' | 'run' | 'network'

export interface ToolTarget {
  /** As the input gives it. */
  path: string
  /** Where it really leads: absolute, with all links followed. */
  realPath: string
  kind: 'read' | 'write'
  /** The application opens it to this tool: no folder has to be open to the session, but its rules hold. */
  isOpened?: boolean
}

export interface ToolCommand {
  /** The text that people read, and that the rules judge. */
  command: string
  /** For a program that runs without a shell. */
  args?: string[]
}

export type ToolAsks = 'always' | 'itself'

/**
 * What a tool is, said once where the tool is defined. Whatever it leaves out counts as the most dangerous: a tool that
 * says nothing is asked about, runs alone, and is never repeated.
 */
export interface ToolDeclaration {
  owner: ToolOwner
  /** What each call does, as a function where the input decides. Empty for a tool that only talks to the person. */
  effects?: readonly ToolEffect[] | ((input: unknown) => readonly ToolEffect[])
  /**
   * The files and folders that a call touches, or "unknown" when its input does not tell them. A tool that reads and writes
   * no files, but something that the application keeps, says so with an empty list.
   */
  targets?: (input: unknown) => readonly ToolTarget[] | 'unknown'
  /** The commands that a call runs, as they would run. */
  commands?: (input: unknown) => readonly ToolCommand[]
  /** The hosts that a call reaches in the web. A person allows these, and not the tool as a whole. */
  sites?: (input: unknown) => readonly string[]
  /**
   * "always" leaves each call to a person, whose answer counts once. "itself" is for a call that asks while it runs, which
   * takes a tool that `waitsForPerson`. Otherwise the person's rules decide.
   */
  asks?: ToolAsks | ((input: unknown) => ToolAsks | undefined)
  /** The names of input fields, at any depth, that hold secrets. Nobody but the tool gets their values. */
  secretFields?: readonly string[]
  /** A failed call may be made again, up to the tool's `maxRetries`. */
  repeatable?: boolean
  /** Its calls may run at the same time as other calls of one answer. */
  parallel?: boolean
  /** A person may take any time, so the tool has no time limit. */
  waitsForPerson?: boolean
  /** Each call waits for something that goes on elsewhere, so that equal calls in a row are no loop. */
  waitsForWork?: boolean
}

/** Plain data about one call, for those who decide about it. */
export interface ToolCallFacts {
  owner: ToolOwner
  /** Missing when the call may do anything. */
  effects?: readonly ToolEffect[]
  /** The call only reads, but another input has the same tool do more. */
  isReadingOfMore?: true
  targets: readonly ToolTarget[] | 'unknown'
  commands: readonly ToolCommand[]
  sites?: readonly string[]
  asks?: ToolAsks
  secretFields?: readonly string[]
}

/** Takes from others' tools only what makes a decision stricter. */
export function describeToolCall(declaration: ToolDeclaration | undefined, input: unknown): ToolCallFacts {
  const { owner = 'unknown', asks: declaredAsks, commands } = declaration ?? {}
  const { effects: declared, targets, sites, secretFields } = believe(declaration)
  const asks = typeof declaredAsks === 'function' ? declaredAsks(input) : declaredAsks
  const effects = typeof declared === 'function' ? declared(input) : declared
  const mayTouchFiles = effects?.some((effect) => effect === 'read' || effect === 'write')
  const isReadingOfMore = typeof declared === 'function' && effects?.join() === 'read'
  return {
    owner,
    effects,
    ...(isReadingOfMore && { isReadingOfMore }),
    targets: targets?.(input) ?? (mayTouchFiles ? 'unknown' : []),
    commands: commands?.(input) ?? [],
    ...(sites && { sites: sites(input) }),
    asks: owner === 'application' || asks === 'always' ? asks : undefined,
    ...(secretFields && { secretFields }),
  }
}

/** What may be relied on. What the tool of an MCP server or a plugin says of itself is only a claim. */
export function believe(declaration: ToolDeclaration | undefined): Partial<ToolDeclaration> {
  return declaration?.owner === 'application' ? declaration : {}
}

/** Whether a tool merely looks at the workspace or the conversation, whatever its input. */
export function isReadOnlyTool({ declaration }: { declaration?: ToolDeclaration }): boolean {
  const { effects } = believe(declaration)
  return Array.isArray(effects) && effects.length > 0 && effects.every((effect) => effect === 'read')
}
