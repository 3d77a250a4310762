import { formatError } from '@loomdesk/engine-shared/browser'
import { Refusal } from '../../ipc/index.ts'

/** Why what was written is not in its file: somebody else has changed or deleted that, or what the failure said. */
export type SaveProblem = { kind: 'changed' } | { kind: 'gone' } | { kind: 'failed'; message: string }

export function describeProblem(error: unknown): SaveProblem {
  if (error instanceof Refusal && error.code === 'files.conflict') return { kind: 'changed' }
  if (error instanceof Refusal && error.code === 'files.gone') return { kind: 'gone' }
  return { kind: 'failed', message: formatError(error) }
}
