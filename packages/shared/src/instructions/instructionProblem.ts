/** Why a file of instructions or hooks is not used, or only in its last readable version. */
export interface InstructionProblem {
  /**
   * "outside": a link leads out of the project. "large", "together", "many": it exceeds the limit for one file, for the size
   * of all, or for their number. "noFile": a hook is no file of its own. "windows": it only runs there.
   */
  reason: 'outside' | 'large' | 'together' | 'many' | 'unreadable' | 'noFile' | 'windows'
  /** The limit, or the error of reading the file. */
  detail?: string
}
