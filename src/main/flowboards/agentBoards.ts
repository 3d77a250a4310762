import type { FlowboardDiagram, FlowboardList, ProjectFlowboard } from '@loomdesk/ipc/areas/flowboard'
import { createEmptyDiagram } from '../../shared/flowboards/diagram.ts'
import { DiagramHistory } from '../../shared/flowboards/diagramHistory.ts'
import type { RefusedFlowboardChange } from '../../shared/flowboards/flowboardPins.ts'
import { joinDiagrams } from '../../shared/flowboards/joinDiagrams.ts'
import type { SessionManager } from '../sessions/index.ts'
import type { FlowboardSessions } from './flowboardSessions.ts'
import { FlowboardRevisionConflictError, parseDiagram } from './flowboardStore.ts'

interface Needs {
  sessions: { store: Pick<SessionManager['store'], 'records' | 'requireRecord'> }
  boards: FlowboardSessions
  /** Fails for a project that the signed-in account may not work with. */
  requireAccess(projectId: string): Promise<void>
  /** Shows the folder where the agents of the project's boards work, and answers its path. */
  openFolder(projectId: string): Promise<string>
  /** Finds the title of a project, if it is known on this computer. */
  findProjectTitle(projectId: string): string | undefined
}

interface BoardReference {
  projectId?: string
  flowboardId: string
}

/** Which agent calls: that of the session, or one that it has started. They share the boards, and not what they have read. */
interface Caller {
  sessionId: string
}

interface AgentChange<Result = unknown> {
  flowboard: ProjectFlowboard
  result: Result
  refused: RefusedFlowboardChange[]
}

/** What the session's agents have done to one board, and what one of them knows of it. */
interface BoardMemory {
  history: DiagramHistory
  /** The revision of their last change. */
  revision?: number
  /** Who has last begun to read the board. */
  reader?: string
  /** The board as the reader has read it whole, with its own changes since. */
  known?: FlowboardDiagram
  /** What the reader reads in parts. */
  parts: readonly FlowboardDiagram[]
}

export const NO_CHANGE_YET = 'Nothing to undo: no change was made to this flowboard in this session yet.'

/** The longest part. Longer answers are cut in the middle on their way to the agent. */
const MAX_PART_LENGTH = 80_000

/** The boards on which the agent of one session may draw: those of its project, or only its own where it has one. */
export class AgentBoards {
  readonly #needs: Needs
  readonly #sessionId: string
  /** The session may leave its project. */
  readonly #firstProjectId: string | undefined
  readonly #memories = new Map<string, BoardMemory>()

  constructor(needs: Needs, sessionId: string) {
    this.#needs = needs
    this.#sessionId = sessionId
    this.#firstProjectId = this.#scope.projectId
  }

  async list({ projectId }: { projectId?: string }): Promise<FlowboardList> {
    const target = await this.#resolveProject(projectId)
    const { owned } = this.#scope
    const { flowboards, damaged } = await this.#needs.boards.list(target)
    if (owned === undefined) return { flowboards, damaged }
    const own = flowboards.filter(({ id }) => id === owned)
    if (own.length === 0) throw new Error(`Flowboard session ${owned} has no canonical Flowboard.`)
    return { flowboards: own, damaged: [] }
  }

  /** The whole diagram, or one part of a large one. The parts belong together, whatever is drawn meanwhile. */
  async read(board: BoardReference, part: number, { sessionId: reader }: Caller): Promise<string> {
    const target = await this.#resolveBoard(board)
    const memory = this.#remember(target)
    if (part === 1) {
      const flowboard = (await this.#needs.boards.get(target.projectId, target.flowboardId)) ?? refuseMissing(target)
      const isFirst = memory.reader !== reader
      Object.assign(memory, { reader, parts: splitDiagram(flowboard.diagram) }, isFirst && { known: undefined })
    }
    const parts = memory.reader === reader ? memory.parts : []
    const diagram = parts[part - 1]
    if (!diagram) throw new Error(`There is no part ${part}. Read the flowboard from part 1 on.`)
    if (part === parts.length) memory.known = joinParts(parts)
    return JSON.stringify(parts.length === 1 ? diagram : { part, parts: parts.length, ...diagram }, null, 2)
  }

  async edit<Result>(
    board: BoardReference,
    caller: Caller,
    edit: (diagram: FlowboardDiagram) => { diagram: FlowboardDiagram; result: Result },
  ): Promise<AgentChange<Result>> {
    const target = await this.#resolveBoard(board)
    const memory = this.#remember(target)
    return memory.history.runTransaction(async () => {
      let before = createEmptyDiagram()
      const changed = await this.#change(target, undefined, (diagram) => {
        before = diagram
        memory.history.push(diagram)
        return edit(diagram)
      })
      followOwnChange(memory, caller, before, changed.flowboard.diagram)
      return changed
    })
  }

  /** Puts another diagram in the place of the one that the agent has read. What others have drawn since then stays. */
  async replace(board: BoardReference, caller: Caller, proposal: FlowboardDiagram): Promise<AgentChange> {
    const target = await this.#resolveBoard(board)
    const memory = this.#remember(target)
    const { known, reader } = memory
    if (!known || reader !== caller.sessionId) {
      throw new Error('Read the flowboard with flowboard_read first, with all of its parts.')
    }
    // Joined, the diagram would lack the lines that lead nowhere, and the agent would not know.
    parseDiagram(proposal)
    const changed = await this.edit(board, caller, (diagram) => ({
      diagram: joinDiagrams({ base: known, mine: proposal, theirs: diagram }).diagram,
      result: undefined,
    }))
    memory.known = proposal
    return changed
  }

  /** Answers nothing when there is no such step. */
  async step(board: BoardReference, caller: Caller, step: 'undo' | 'redo'): Promise<AgentChange | undefined> {
    const target = await this.#resolveBoard(board)
    const memory = this.#remember(target)
    return memory.history.runTransaction(async () => {
      const flowboard = (await this.#needs.boards.get(target.projectId, target.flowboardId)) ?? refuseMissing(target)
      const { revision, diagram: current } = flowboard
      if (memory.revision === undefined) return undefined
      if (memory.revision !== revision) {
        throw new FlowboardRevisionConflictError(target.flowboardId, memory.revision, revision)
      }
      const diagram = memory.history[step](current)
      if (!diagram) return undefined
      const changed = await this.#change(target, revision, () => ({ diagram, result: undefined }))
      followOwnChange(memory, caller, current, changed.flowboard.diagram)
      return changed
    })
  }

  /** The new board's agent works where this one does, with the same model and no more rights. */
  async create({ projectId, title, summary }: { projectId?: string; title: string; summary: string }) {
    const { owned } = this.#scope
    if (owned !== undefined)
      throw new Error(`Dedicated Flowboard session ${owned} cannot create a different Flowboard.`)
    const target = await this.#resolveProject(projectId)
    const projectPath = await this.#needs.openFolder(target)
    const { environmentId, mode, providerId, modelId } = this.#needs.sessions.store.requireRecord(this.#sessionId)
    const place = { projectPath, environmentId, mode, providerId, modelId }
    return this.#needs.boards.create({ projectId: target, title, summary, ...place })
  }

  get #scope(): { projectId?: string; owned?: string } {
    const { id, role, projectId } = this.#needs.sessions.store.requireRecord(this.#sessionId)
    return { projectId, owned: role === 'flowboard' ? id : undefined }
  }

  async #change<Result>(
    { projectId, flowboardId }: Required<BoardReference>,
    expectedRevision: number | undefined,
    edit: (diagram: FlowboardDiagram) => { diagram: FlowboardDiagram; result: Result },
  ): Promise<AgentChange<Result>> {
    const change = { source: 'agent', expectedRevision } as const
    const changed = await this.#needs.boards.change(projectId, flowboardId, change, (diagram) => {
      // The session may have changed its project while this waited for others.
      const live = this.#scope.projectId
      if (live !== undefined && live !== projectId) {
        throw new Error(
          `This session is now attached to project "${live}" and cannot continue an operation on project "${projectId}".`,
        )
      }
      return edit(diagram)
    })
    if (!changed) return refuseMissing({ flowboardId })
    this.#remember({ projectId, flowboardId }).revision = changed.flowboard.revision
    return changed
  }

  async #resolveBoard({ projectId, flowboardId }: BoardReference): Promise<Required<BoardReference>> {
    const target = await this.#resolveProject(projectId)
    const { owned } = this.#scope
    if (owned === undefined || owned === flowboardId) return { projectId: target, flowboardId }
    throw new Error(
      `This dedicated flowboard session owns flowboard "${owned}" and cannot operate on flowboard "${flowboardId}". Open that flowboard's dedicated session instead.`,
    )
  }

  async #resolveProject(requested: string | undefined): Promise<string> {
    const target = this.#findProject(requested)
    await this.#needs.requireAccess(target)
    return target
  }

  /** The conversation's own project. Without one, the agent has to name one that the person has chosen. */
  #findProject(requested: string | undefined): string {
    const { projectId: live } = this.#scope
    if (live !== undefined) {
      if (requested === undefined || requested === live) return live
      throw new Error(`This session is attached to project "${live}" and cannot operate on project "${requested}".`)
    }
    if (requested === undefined && this.#firstProjectId !== undefined) {
      throw new Error(
        `This session is no longer attached to project "${this.#firstProjectId}". Ask the user to select a project explicitly and retry.`,
      )
    }
    const projects = this.#listProjects()
    if (requested !== undefined && projects.has(requested)) return requested
    const refusal =
      requested === undefined
        ? 'This session is not attached to a project. Ask the user which project should own the flowboard, then retry with that exact projectId.'
        : `Project "${requested}" is not available to this session. Ask the user to choose one of the listed projects, then retry with its exact projectId.`
    throw new Error(`${refusal}\n${describeProjects(projects)}`)
  }

  /** Lists the projects in which people have conversations here, with their titles. */
  #listProjects(): Map<string, string> {
    const { sessions, findProjectTitle } = this.#needs
    const ids = sessions.store
      .records()
      .flatMap(({ projectId, archived }) => (projectId === undefined || archived ? [] : projectId))
    return new Map(ids.map((id) => [id, findProjectTitle(id) ?? id]))
  }

  #remember({ projectId, flowboardId }: Required<BoardReference>): BoardMemory {
    const key = JSON.stringify([projectId, flowboardId])
    const memory = this.#memories.get(key) ?? { history: new DiagramHistory(), parts: [] }
    this.#memories.set(key, memory)
    return memory
  }
}

/** Adds the reader's own change to what it knows of the board, but nothing that others have drawn meanwhile. */
function followOwnChange(
  memory: BoardMemory,
  { sessionId }: Caller,
  base: FlowboardDiagram,
  mine: FlowboardDiagram,
): void {
  if (!memory.known || memory.reader !== sessionId) return
  memory.known = joinDiagrams({ base, mine, theirs: memory.known }).diagram
}

function refuseMissing({ flowboardId }: { flowboardId: string }): never {
  throw new Error(`There is no flowboard "${flowboardId}" in this project. flowboard_list names those that there are.`)
}

function describeProjects(projects: ReadonlyMap<string, string>): string {
  if (projects.size === 0) {
    return 'There are no available projects. Open the destination project and select exactly one execution environment, then retry.'
  }
  const lines = [...projects].map(([id, title]) => `- ${id}: ${JSON.stringify(title)}`)
  return ['Available projects:', ...lines].join('\n')
}

function splitDiagram(diagram: FlowboardDiagram): FlowboardDiagram[] {
  if (JSON.stringify(diagram, null, 2).length <= MAX_PART_LENGTH) return [diagram]
  const parts: FlowboardDiagram[] = []
  let length = Infinity
  for (const kind of ['nodes', 'edges'] as const) {
    for (const item of diagram[kind]) {
      // Each line is indented by four more blanks than here.
      const added = JSON.stringify(item, null, 2).replaceAll('\n', '\n    ').length + 6
      if (length + added > MAX_PART_LENGTH) {
        parts.push(createEmptyDiagram())
        length = 100
      }
      const items: unknown[] = parts.at(-1)![kind]
      items.push(item)
      length += added
    }
  }
  return parts
}

function joinParts(parts: readonly FlowboardDiagram[]): FlowboardDiagram {
  return { nodes: parts.flatMap(({ nodes }) => nodes), edges: parts.flatMap(({ edges }) => edges) }
}
