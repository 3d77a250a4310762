import type { FlowboardDiagram } from '@loomdesk/ipc/areas/flowboard'

const KEPT_STEPS = 50

interface Steps {
  undo: readonly FlowboardDiagram[]
  redo: readonly FlowboardDiagram[]
  /** Where a gesture has begun that still goes on. */
  gesture: FlowboardDiagram | undefined
}

/** The diagrams to which undo and redo lead. It keeps copies, so nobody can change them afterwards. */
export class DiagramHistory {
  readonly #limit: number
  #steps: Steps = { undo: [], redo: [], gesture: undefined }

  constructor(limit = KEPT_STEPS) {
    this.#limit = limit
  }

  get canUndo(): boolean {
    return this.#steps.undo.length > 0
  }

  get canRedo(): boolean {
    return this.#steps.redo.length > 0
  }

  /** Notes a diagram before it is changed. During a gesture, which is one step as a whole, this does nothing. */
  push(diagram: FlowboardDiagram): void {
    if (this.#steps.gesture) return
    this.#steps = { ...this.#steps, undo: this.#add(this.#steps.undo, diagram), redo: [] }
  }

  /** Answers the diagram to show in place of the current one, or nothing when there is no step left. */
  undo(current: FlowboardDiagram): FlowboardDiagram | undefined {
    const { undo, redo } = this.#steps
    const diagram = undo.at(-1)
    if (diagram) this.#steps = { ...this.#steps, undo: undo.slice(0, -1), redo: [...redo, structuredClone(current)] }
    return diagram
  }

  redo(current: FlowboardDiagram): FlowboardDiagram | undefined {
    const { undo, redo } = this.#steps
    const diagram = redo.at(-1)
    if (diagram) this.#steps = { ...this.#steps, undo: this.#add(undo, current), redo: redo.slice(0, -1) }
    return diagram
  }

  /** Goes back to a diagram from elsewhere, such as an earlier revision. Redo leads forward again. */
  goBackTo(earlier: FlowboardDiagram, current: FlowboardDiagram): FlowboardDiagram {
    this.#steps = { ...this.#steps, redo: [...this.#steps.redo, structuredClone(current)] }
    return earlier
  }

  beginGesture(start: FlowboardDiagram): void {
    this.#steps = { ...this.#steps, gesture: structuredClone(start) }
  }

  /** A gesture that has changed nothing is no step. */
  endGesture(end: FlowboardDiagram): void {
    const start = this.cancelGesture()
    if (start && JSON.stringify(start) !== JSON.stringify(end)) this.push(start)
  }

  /** Answers the diagram with which it began. */
  cancelGesture(): FlowboardDiagram | undefined {
    const { gesture } = this.#steps
    this.#steps = { ...this.#steps, gesture: undefined }
    return gesture
  }

  /** Runs an operation that uses the history. When it fails, the history is as it was before. */
  async runTransaction<T>(operation: () => T | Promise<T>): Promise<T> {
    const before = this.#steps
    try {
      return await operation()
    } catch (error) {
      this.#steps = before
      throw error
    }
  }

  #add(steps: readonly FlowboardDiagram[], diagram: FlowboardDiagram): readonly FlowboardDiagram[] {
    return [...steps, structuredClone(diagram)].slice(-this.#limit)
  }
}
