import type { ChannelInput } from '@loomdesk/ipc'
import type { Project, ProjectResult, ProjectSummary } from '@loomdesk/ipc/areas/project'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { useMemo } from 'react'
import { i18n } from '../../i18n/index.ts'
import { invoke, onEvent } from '../../ipc/index.ts'
import { pushToast, Store, storePerKey, useStore } from '../../store/index.ts'
import { samePath } from '../folders/index.ts'
import { expectProjectResult, readProjectAccessFailure } from './projectFailure.ts'
import { ProjectReading, useProjectReading } from './projectReading.ts'

const projectsOf = storePerKey(
  (organizationId) =>
    new ProjectReading<readonly ProjectSummary[]>({
      read: async () =>
        organizationId ? (await expectProjectResult(invoke('project:list', { organizationId }))).projects : none,
      follow: (onChange) =>
        onEvent((event) => {
          if (event.kind !== 'project-updated') return
          const changed = event.payload.organizationId
          if (changed === undefined || changed === organizationId) onChange()
        }),
    }),
)

interface ReadProject extends Project {
  /** Set for the copy that stands in for the service: when that said so last. */
  asOf?: string
}

export const projectOf = storePerKey(
  (projectId) =>
    new ProjectReading<ReadProject>({
      async read() {
        const { project, cached, lastSyncedAt } = await expectProjectResult(invoke('project:get', { projectId }))
        return cached ? { ...project, asOf: lastSyncedAt } : project
      },
      follow: (onChange) =>
        onEvent((event) => {
          if (event.kind !== 'project-updated') return
          const changed = event.payload.projectId
          if (changed === undefined || changed === projectId) onChange()
        }),
    }),
)

const none: readonly ProjectSummary[] = []

export const isArchived = ({ flags }: ProjectSummary): boolean => flags.includes('archived')

/** Where a conversation that belongs to no project can go: the projects of its folder that are still worked on. */
export function findProjectsFor(
  { projectId, projectPath }: SessionSummary,
  projects: readonly ProjectSummary[],
): ProjectSummary[] {
  if (projectId !== undefined) return []
  return projects.filter(
    (project) => project.repoPath && samePath(project.repoPath, projectPath) && !isArchived(project),
  )
}

/** The projects of an organization, the same for everybody who shows them. Without an organization there are none. */
export function useProjects(organizationId: string | null) {
  const reading = projectsOf(organizationId ?? '')
  const { value, ...state } = useProjectReading(reading)
  return { projects: value ?? none, ...state, reload: reading.reload }
}

/** One project with its document. `close` and `reopen` end its analysis and take it up again; they fail with the reason. */
export function useProject(projectId: string) {
  const reading = projectOf(projectId)
  const { value, ...state } = useProjectReading(reading)
  const operations = useMemo(
    () => ({
      reload: reading.reload,
      close: (picked: string[]) => publish(invoke('project:close', { projectId, picked })),
      reopen: () => publish(invoke('project:reopen', { projectId })),
    }),
    [reading, projectId],
  )
  return { project: value ?? null, ...state, ...operations }
}

const noProject = new Store<ReturnType<ReturnType<typeof projectOf>['getState']>>({ value: undefined, error: null })

/** Where the project lies on this computer, once that is known. */
export const useProjectFolder = (projectId: string | undefined): string | undefined =>
  useStore(
    projectId === undefined ? noProject : projectOf(projectId),
    ({ value }) => value?.value?.repoPath ?? undefined,
  )

/** Changes what it names, unless the project has changed since that version. */
export const updateProject = (changes: ChannelInput<'project:update'>): Promise<Project> =>
  publish(invoke('project:update', changes))

type ProjectChanges = Omit<ChannelInput<'project:update'>, 'projectId' | 'version'>

/** Changes what it names of a project as a list shows it. After a conflict the list shows what others have made of it. */
export async function changeProject(project: ProjectSummary, changes: ProjectChanges): Promise<void> {
  const { id, version, organizationId } = project
  try {
    await updateProject({ projectId: id, version, ...changes })
  } catch (error) {
    if (readProjectAccessFailure(error) === 'conflict') await projectsOf(organizationId).reload()
    throw error
  }
}

export function setProjectArchived(project: ProjectSummary, isToBeArchived: boolean): Promise<void> {
  const flags = project.flags.filter((flag) => flag !== 'archived')
  return changeProject(project, { flags: isToBeArchived ? [...flags, 'archived'] : flags })
}

export const createProject = (input: ChannelInput<'project:create'>): Promise<Project> =>
  publish(invoke('project:create', input))

/** The ids of the projects that are being deleted. With many plans and sessions it takes seconds. */
const deletions = new Store<ReadonlySet<string>>(new Set())

export const useProjectsBeingDeleted = (): ReadonlySet<string> => useStore(deletions)

export const useIsBeingDeleted = (projectId: string): boolean => useStore(deletions, (ids) => ids.has(projectId))

/**
 * Deletes it for all of its people. One that is gone already counts as deleted. The copies of the named sessions go with all
 * their work.
 */
export async function deleteProject(
  { id, title, organizationId }: ProjectSummary,
  removeWorktreesOf: readonly string[],
): Promise<void> {
  deletions.set(new Set(deletions.getState()).add(id))
  try {
    const answer = await invoke('project:delete', { projectId: id, removeWorktreesOf: [...removeWorktreesOf] })
    const list = projectsOf(organizationId)
    if (answer.ok || answer.error === 'not_found' || answer.deletionPending) await list.reload()
    if (answer.ok && answer.artifactsTrashError !== undefined) {
      pushToast({ title: i18n.t('project.artifactsTrashFailed'), description: answer.artifactsTrashError })
    }
    if (answer.ok || answer.error === 'not_found') return
    const isGone = answer.deletionPending && list.failure === null && !list.current?.some((other) => other.id === id)
    if (!isGone) await expectProjectResult(Promise.resolve(answer))
    pushToast({ title: i18n.t('project.deleted', { title }), description: i18n.t('project.deletionPending') })
  } finally {
    deletions.set(new Set([...deletions.getState()].filter((other) => other !== id)))
  }
}

/** Shows the project as the answer has it, wherever it is on screen. */
async function publish(answer: Promise<ProjectResult<{ project: Project }>>): Promise<Project> {
  const { project } = await expectProjectResult(answer)
  projectOf(project.id).take(project)
  const { document: _, ...summary } = project
  const list = projectsOf(project.organizationId)
  const isListed = list.current?.some(({ id }) => id === project.id)
  if (isListed) list.take(list.current!.map((other) => (other.id === project.id ? summary : other)))
  else if (list.current) list.take([...list.current, summary])
  return project
}
