import type { FlowboardDiagram, FlowboardRevision } from '@loomdesk/ipc/areas/flowboard'
import { joinDiagrams } from '../../../../shared/flowboards/joinDiagrams.ts'

interface Step {
  before: FlowboardDiagram
  after: FlowboardDiagram
  /** Steps of one row, such as the presses of an arrow key, are taken back together. */
  row?: string | undefined
}

/** The stored revisions of a board that has just been opened, and as many steps since. */
const KEPT_STEPS = 100

/**
 * The steps that a person can take back. Others draw on the same board, so each step is taken back alone: what came since
 * stays.
 */
export class BoardHistory {
  #undo: readonly Step[]
  #redo: readonly Step[] = []

  /** Begins with the stored revisions, oldest first. */
  constructor(revisions: readonly Pick<FlowboardRevision, 'diagram'>[] = []) {
    this.#undo = revisions.slice(1).map(({ diagram }, index) => ({ before: revisions[index]!.diagram, after: diagram }))
  }

  get canUndo(): boolean {
    return this.#undo.length > 0
  }

  get canRedo(): boolean {
    return this.#redo.length > 0
  }

  add({ before, after, row }: Step): void {
    const last = this.#undo.at(-1)
    const isSameRow = row !== undefined && last?.row === row && this.#redo.length === 0
    const step = isSameRow ? { ...last, after } : { before, after, row }
    this.#undo = [...(isSameRow ? this.#undo.slice(0, -1) : this.#undo), step].slice(-KEPT_STEPS)
    this.#redo = []
  }

  /** Answers the diagram without the latest step, or nothing when there is none. */
  undo(current: FlowboardDiagram): FlowboardDiagram | undefined {
    const step = this.#undo.at(-1)
    if (!step) return undefined
    this.#undo = this.#undo.slice(0, -1)
    this.#redo = [...this.#redo, { ...step, row: undefined }]
    return joinDiagrams({ base: step.after, mine: step.before, theirs: current }).diagram
  }

  redo(current: FlowboardDiagram): FlowboardDiagram | undefined {
    const step = this.#redo.at(-1)
    if (!step) return undefined
    this.#redo = this.#redo.slice(0, -1)
    this.#undo = [...this.#undo, step]
    return joinDiagrams({ base: step.before, mine: step.after, theirs: current }).diagram
  }
}
