/** Why files cannot be put back. */
type CheckpointProblem = 'blocked' | 'damagedJournal' | 'missing' | 'noRepository' | 'otherFolder'

export class CheckpointError extends Error {
  readonly code: CheckpointProblem

  constructor(message: string, code: CheckpointProblem) {
    super(message)
    this.code = code
  }
}
