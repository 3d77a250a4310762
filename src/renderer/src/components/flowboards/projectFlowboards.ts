import type { FlowboardList } from '@loomdesk/ipc/areas/flowboard'
import type { ProjectResult } from '@loomdesk/ipc/areas/project'
import type { Workbench } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { invoke, onEvent } from '../../ipc/index.ts'
import { storePerKey, tellFailure } from '../../store/index.ts'
import { expectProjectResult } from '../projects/index.ts'
import { ProjectReading } from '../projects/projectReading.ts'

/** A board, or one whose file cannot be read. That can still be deleted, and its copy is named. */
export interface ListedFlowboard {
  id: string
  title: string
  copy?: string
}

/** The boards of a project, the same for everybody who shows them. */
export const flowboardsOf = storePerKey((projectId) => new ProjectFlowboards(projectId))

class ProjectFlowboards extends ProjectReading<readonly ListedFlowboard[]> {
  readonly #projectId: string

  constructor(projectId: string) {
    super({
      read: async () => listAll(await expectProjectResult(invoke('project:flowboardList', { projectId }))),
      follow: (onChange) =>
        onEvent((event) => {
          if (event.kind !== 'flowboard-updated' || event.payload.projectId !== projectId) return
          const { change, flowboardId } = event.payload
          // A deleted board leaves the list at once, even if that cannot be read again.
          if (change === 'deleted') this.take(this.current?.filter(({ id }) => id !== flowboardId) ?? [])
          // An agent may draw several times a second, and the list tells nothing of it.
          if (change !== 'diagram') onChange()
        }),
      place: 'listed',
    })
    this.#projectId = projectId
  }

  /** Answers its id. */
  async create(title: string, environmentId: string): Promise<string> {
    const projectId = this.#projectId
    const request = i18n.t('flowboard.request', { title })
    const answer = invoke('project:flowboardCreate', { projectId, environmentId, title, request })
    return (await this.#takeList(answer)).flowboard.id
  }

  readonly rename = (flowboardId: string, title: string) =>
    this.#takeList(invoke('project:flowboardRename', { projectId: this.#projectId, flowboardId, title }))

  readonly remove = (flowboardId: string) =>
    this.#takeList(invoke('project:flowboardDelete', { projectId: this.#projectId, flowboardId }))

  async #takeList<Answer extends FlowboardList>(answer: Promise<ProjectResult<Answer>>) {
    const result = await expectProjectResult(answer)
    this.take(listAll(result))
    return result
  }
}

/** Asks for the title of a new board of the project, and opens it. */
export async function createFlowboard({ ask, openProjectItem }: Workbench, projectId: string): Promise<void> {
  const { t } = i18n
  const title = await ask({
    title: t('flowboard.create'),
    label: t('project.title'),
    initialValue: t('flowboard.untitled'),
    confirmLabel: t('project.createItem'),
  })
  if (!title) return
  const create = async () => {
    const id = await flowboardsOf(projectId).create(title, 'local')
    // The composer of its conversation takes the focus from nobody who moves through the sidebar by keyboard.
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
    openProjectItem({ kind: 'flowboard', projectId, id })
  }
  await tellFailure(create(), t('project.notCreated'))
}

function listAll({ flowboards, damaged }: FlowboardList): ListedFlowboard[] {
  const unreadable = damaged.map(({ id, copy }) => ({ id, copy, title: i18n.t('flowboard.damagedTitle') }))
  return [...flowboards.map(({ id, title }) => ({ id, title })), ...unreadable]
}
