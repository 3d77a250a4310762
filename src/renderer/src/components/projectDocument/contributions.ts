import type { ProjectContribution } from '@loomdesk/ipc/areas/project'
import { invoke, onEvent } from '../../ipc/index.ts'
import { Store, storePerKey } from '../../store/index.ts'
import { expectProjectResult } from '../projects/projectFailure.ts'
import { ProjectReading } from '../projects/projectReading.ts'

/** What people and agents have added to a project's document from outside. */
class ProjectContributions extends ProjectReading<readonly ProjectContribution[]> {
  /** What the person is about to add. It stays until it has arrived. */
  readonly draft = new Store('')
  readonly #projectId: string

  constructor(projectId: string) {
    super({
      read: async () => (await expectProjectResult(invoke('project:contributions', { projectId }))).contributions,
      follow: (onChange) =>
        onEvent((event) => {
          if (event.kind === 'project-updated' && (event.payload.projectId ?? projectId) === projectId) onChange()
        }),
    })
    this.#projectId = projectId
  }

  /** Adds what the person has written. Fails with the reason. */
  readonly contribute = async (): Promise<void> => {
    const text = this.draft.getState()
    const input = { projectId: this.#projectId, text: text.trim() }
    this.take((await expectProjectResult(invoke('project:contribute', input))).contributions)
    if (this.draft.getState() === text) this.draft.set('')
  }
}

export const contributionsOf = storePerKey((projectId) => new ProjectContributions(projectId))

export type { ProjectContributions }
