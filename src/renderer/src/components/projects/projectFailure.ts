import type { ProjectFailure, ProjectResult } from '@loomdesk/ipc/areas/project'
import { i18n } from '../../i18n/index.ts'
import { Refusal } from '../../ipc/index.ts'

const textGroup = 'project.error.'

/** What the answer brings, or a `Refusal` that says why there is none. */
export async function expectProjectResult<Success>(
  answer: Promise<ProjectResult<Success>>,
): Promise<{ ok: true } & Success> {
  const result = await answer.catch((error: unknown) => {
    const reason = readProjectAccessFailure(error)
    throw reason ? refusalOf(reason, error) : error
  })
  if (!result.ok) throw refusalOf(result.error)
  return result
}

/** Why the account service refused something of a project, or null where an error has another reason. */
export function readProjectAccessFailure(error: unknown): ProjectFailure | null {
  const reason =
    error instanceof Refusal && error.code.startsWith(textGroup)
      ? error.code.slice(textGroup.length)
      : // So the main process refuses what belongs to a project, such as its sessions.
        /LOOM_PROJECT_ACCESS:([a-z_]+)/.exec(error instanceof Error ? error.message : String(error))?.[1]
  return reason !== undefined && isFailure(reason) ? reason : null
}

const isFailure = (reason: string): reason is ProjectFailure => i18n.exists(textGroup + reason)

const refusalOf = (reason: ProjectFailure, cause?: unknown) =>
  new Refusal(textGroup + reason, i18n.t(`project.error.${reason}`), cause)
