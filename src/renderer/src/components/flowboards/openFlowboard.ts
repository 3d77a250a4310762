import type { FlowboardDiagram, ProjectFlowboard } from '@loomdesk/ipc/areas/flowboard'
import type { ProjectFailure } from '@loomdesk/ipc/areas/project'
import { type FlowboardConflict, joinDiagrams } from '../../../../shared/flowboards/joinDiagrams.ts'
import { invoke, onEvent, onReconnect } from '../../ipc/index.ts'
import { isEqual, joinStops, newId, onReturn, Store, storePerKey } from '../../store/index.ts'
import { keepKnownItems } from '../plans/keepKnownItems.ts'
import { readProjectAccessFailure } from '../projects/index.ts'
import { BoardHistory } from './boardHistory.ts'

export interface OpenBoardState {
  title: string
  /** What the person sees, also while it is not saved yet. Undefined until it has been read. */
  diagram: FlowboardDiagram | undefined
  /** Why there is no board to show. */
  error: ProjectFailure | null
  /** What the person has to decide before anything more is saved. */
  question: BoardQuestion | null
  isChangedByAgent: boolean
  canUndo: boolean
  canRedo: boolean
}

type BoardQuestion =
  /** Others have changed the same of these boxes and lines. */
  | { reason: 'conflict'; conflicts: readonly FlowboardConflict[] }
  /** Saving has failed, and the drawing may have arrived nevertheless. */
  | { reason: ProjectFailure }

const UNREAD: OpenBoardState = {
  title: '',
  diagram: undefined,
  error: null,
  question: null,
  isChangedByAgent: false,
  canUndo: false,
  canRedo: false,
}

/** From the last change to its saving, so that a row of changes becomes one revision. */
const SAVE_DELAY_MS = 600

/** A board that people see. It joins what they draw with what others do meanwhile, and saves it. */
export class OpenFlowboard {
  readonly #ids: { projectId: string; flowboardId: string }
  readonly #state = new Store<OpenBoardState>(UNREAD, () => this.#follow())
  readonly getState = this.#state.getState
  readonly subscribe = this.#state.subscribe
  #isShown = false
  /** The board as the main process has it. What is drawn builds on it. */
  #confirmed: ProjectFlowboard | undefined
  #history = new BoardHistory()
  /** Where a gesture has begun that still goes on, such as the dragging of a box. */
  #gesture: FlowboardDiagram | undefined
  /** The ids of own savings whose events have not come yet. */
  readonly #ownMutations = new Set<string>()

  #isUnsaved = false
  /** The drawing is to be saved now. */
  #isDue = false
  /** Somebody else has changed the board. */
  #isOutdated = false
  #isSyncing = false
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(projectId: string, flowboardId: string) {
    this.#ids = { projectId, flowboardId }
  }

  /** Takes a change by the person. Those with the same `row` that follow each other are one step for undo. */
  draw(diagram: FlowboardDiagram, row?: string): void {
    const before = this.#state.getState().diagram
    if (!before || diagram === before) return
    if (!this.#gesture) this.#history.add({ before, after: diagram, row })
    this.#show(diagram)
  }

  /** Until it ends, all changes are one step. */
  beginGesture(): void {
    this.#gesture ??= this.#state.getState().diagram
  }

  endGesture(): void {
    const { diagram } = this.#state.getState()
    const before = this.#gesture
    this.#gesture = undefined
    if (!before || !diagram) return
    if (!isEqual(before, diagram)) this.#history.add({ before, after: diagram })
    this.#change({})
    // Changes of others have waited for the end of the gesture.
    if (this.#isOutdated) void this.#sync()
  }

  readonly reload = (): void => {
    this.#isOutdated = true
    void this.#sync()
  }

  /** Saves what has been drawn, without waiting for more. */
  readonly flush = async (): Promise<void> => {
    clearTimeout(this.#timer)
    this.#isDue = this.#isUnsaved
    await this.#sync()
  }

  readonly undo = (): void => this.#step('undo')
  readonly redo = (): void => this.#step('redo')

  /** Ends the question: with the drawing of the person, or with the stored one, wherever the two exclude each other. */
  async answer(prefer: 'mine' | 'theirs'): Promise<void> {
    const { question } = this.#state.getState()
    if (!question) return
    const answer = await this.#get()
    if (!answer.ok) {
      if (answer.error === 'not_found') this.#close()
      else this.#change({ question: { reason: answer.error } })
      return
    }
    // Without a list of conflicts to choose from, the stored board replaces all that was not saved.
    if (prefer === 'theirs' && question.reason !== 'conflict') this.#setUnsaved(false)
    this.#change({ question: null })
    this.#join(answer.flowboard, prefer)
    this.#isDue = this.#isUnsaved
    await this.#sync()
  }

  #follow(): () => void {
    this.#isShown = true
    const stop = joinStops([
      onReconnect(this.reload),
      // Another process on the same data tells nothing of what is drawn there.
      onReturn(this.reload),
      onEvent((event) => {
        if (event.kind !== 'flowboard-updated') return
        const { projectId, flowboardId, change, clientMutationId } = event.payload
        if (projectId !== this.#ids.projectId || flowboardId !== this.#ids.flowboardId) return
        if (change === 'deleted') this.#close()
        else if (clientMutationId === undefined || !this.#ownMutations.delete(clientMutationId)) {
          if (change === 'diagram' && clientMutationId === undefined) this.#change({ isChangedByAgent: true })
          this.reload()
        }
      }),
    ])
    this.reload()
    return () => {
      stop()
      this.#isShown = false
      this.endGesture()
      void this.flush()
    }
  }

  #step(direction: 'undo' | 'redo'): void {
    const { diagram: current } = this.#state.getState()
    const diagram = current && !this.#gesture && this.#history[direction](current)
    if (diagram) this.#show(keepKnown(current, diagram))
  }

  #show(diagram: FlowboardDiagram): void {
    this.#setUnsaved(true)
    this.#change({ diagram })
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => void this.flush(), SAVE_DELAY_MS)
  }

  /** Reads and saves one after the other, until the person and the main process have the same. */
  async #sync(): Promise<void> {
    if (this.#isSyncing) return
    this.#isSyncing = true
    try {
      while ((this.#isOutdated || this.#isDue) && !this.#state.getState().question) {
        if (this.#isOutdated) {
          this.#isOutdated = false
          if (!(await this.#read())) break
        } else {
          this.#isDue = false
          await this.#save()
        }
      }
    } finally {
      this.#isSyncing = false
    }
    if (!this.#isShown && !this.#isUnsaved) this.#forget()
  }

  /** False when there is nothing to go on with for now. */
  async #read(): Promise<boolean> {
    const isFirst = !this.#confirmed
    const [answer, revisions] = await Promise.all([
      this.#get(),
      isFirst ? invoke('project:flowboardRevisions', this.#ids).catch(() => []) : [],
    ])
    if (!answer.ok) {
      if (answer.error === 'not_found') this.#close()
      else if (isFirst) this.#change({ error: answer.error })
      return false
    }
    const { flowboard } = answer
    if (isFirst) {
      this.#history = new BoardHistory(revisions.filter(({ revision }) => revision <= flowboard.revision))
    }
    return this.#join(flowboard)
  }

  /** Puts the work of both together. False when the person has to be asked, or still has a box in the hand. */
  #join(theirs: ProjectFlowboard, prefer?: 'mine' | 'theirs'): boolean {
    const base = this.#confirmed
    const { diagram: mine } = this.#state.getState()
    if (base && theirs.revision < base.revision) return true
    if (!base || !mine || !this.#isUnsaved) {
      this.#confirmed = theirs
      this.#rebaseGesture(base, theirs)
      this.#change({ title: theirs.title, diagram: keepKnown(mine, theirs.diagram), error: null })
      return true
    }
    const { diagram, conflicts } = joinDiagrams({ base: base.diagram, mine, theirs: theirs.diagram, prefer })
    if (conflicts.length > 0 && !prefer) {
      if (this.#gesture) this.#isOutdated = true
      else this.#change({ question: { reason: 'conflict', conflicts } })
      return false
    }
    this.#confirmed = theirs
    this.#rebaseGesture(base, theirs)
    this.#setUnsaved(!isEqual([diagram.nodes, diagram.edges], [theirs.diagram.nodes, theirs.diagram.edges]))
    this.#change({ title: theirs.title, diagram: keepKnown(mine, diagram), error: null })
    return true
  }

  /** What others have drawn meanwhile is no part of the gesture. */
  #rebaseGesture(base: ProjectFlowboard | undefined, theirs: ProjectFlowboard): void {
    if (!this.#gesture || !base) return
    this.#gesture = joinDiagrams({ base: base.diagram, mine: this.#gesture, theirs: theirs.diagram }).diagram
  }

  async #save(): Promise<void> {
    const { diagram } = this.#state.getState()
    if (!this.#confirmed || !diagram) return
    this.#change({ isChangedByAgent: false })
    const clientMutationId = newId()
    this.#ownMutations.add(clientMutationId)
    const { revision: baseRevision } = this.#confirmed
    const request = { ...this.#ids, clientMutationId, baseRevision, diagram }
    const answer = await invoke('project:flowboardSave', request).catch(describeFailure)
    if (answer.ok) {
      this.#confirmed = { ...answer.flowboard, diagram }
      this.#setUnsaved(this.#state.getState().diagram !== diagram)
      return
    }
    this.#ownMutations.delete(clientMutationId)
    if (answer.error === 'not_found') this.#close()
    else if (answer.error === 'conflict') this.#isOutdated = this.#isDue = true
    else this.#change({ question: { reason: answer.error } })
  }

  #get() {
    return invoke('project:flowboardGet', this.#ids).catch(describeFailure)
  }

  /** Somebody has deleted the board. */
  #close(): void {
    this.#forget()
    this.#state.set({ ...UNREAD, error: 'not_found' })
  }

  #forget(): void {
    clearTimeout(this.#timer)
    this.#setUnsaved(false)
    this.#isDue = this.#isOutdated = false
    this.#gesture = this.#confirmed = undefined
    this.#history = new BoardHistory()
    this.#ownMutations.clear()
    this.#state.set(UNREAD)
  }

  #setUnsaved(isUnsaved: boolean): void {
    this.#isUnsaved = isUnsaved
    if (isUnsaved) unsaved.add(this)
    else unsaved.delete(this)
    if (unsaved.size > 0) window.addEventListener('beforeunload', stay)
    else window.removeEventListener('beforeunload', stay)
  }

  #change(change: Partial<OpenBoardState>): void {
    const { canUndo, canRedo } = this.#history
    const state = { ...this.#state.getState(), ...change, canUndo, canRedo }
    this.#state.set(state)
  }
}

const boards = storePerKey((key) => {
  const [projectId, flowboardId] = JSON.parse(key) as [string, string]
  return new OpenFlowboard(projectId, flowboardId)
})

/** The open board, which all who show it share. */
export const flowboardOf = (projectId: string, flowboardId: string): OpenFlowboard =>
  boards(JSON.stringify([projectId, flowboardId]))

/** Boxes and lines in which nothing has changed stay the same objects: they are not drawn again. */
function keepKnown(known: FlowboardDiagram | undefined, diagram: FlowboardDiagram): FlowboardDiagram {
  if (!known) return diagram
  return {
    ...diagram,
    nodes: [...keepKnownItems(known.nodes, diagram.nodes)],
    edges: [...keepKnownItems(known.edges, diagram.edges)],
  }
}

function describeFailure(error: unknown): { ok: false; error: ProjectFailure } {
  return { ok: false, error: readProjectAccessFailure(error) ?? 'server_error' }
}

const unsaved = new Set<OpenFlowboard>()

/** The browser asks before a page closes on a drawing that is on its way. */
function stay(event: BeforeUnloadEvent): void {
  event.preventDefault()
  flushAll()
}

function flushAll(): void {
  for (const board of unsaved) void board.flush()
}
// An application that ends does not ask.
window.addEventListener('pagehide', flushAll)
