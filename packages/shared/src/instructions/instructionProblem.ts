/** Why a file does not count, or only as it was before. */
export interface InstructionProblem {
  /**
   * It leads out of the project, is larger than the limit, or too much together with those before it. There are too many, or
   * it cannot be read. A program must be a file of its own, and some need Windows.
   */
  reason: 'outside' | 'large' | 'together' | 'many' | 'unreadable' | 'noFile' | 'windows'
  /** The limit, or what reading it has met. */
  detail?: string
}
