import type { ProjectSummary } from '@loomdesk/ipc/areas/project'
import { useEffect, useMemo, useState } from 'react'
import { checklistsOf, plansOf } from '../../components/projects/index.ts'
import { Store, useStore } from '../../store/index.ts'
import type { ProjectContents } from './sidebarRows.ts'

const nothingYet: ProjectContents = { plans: [], checklists: [], error: null }

/** What the open projects hold, by their ids. Only what is open is read and followed. */
export function useProjectContents(open: readonly ProjectSummary[]): ReadonlyMap<string, ProjectContents> {
  const [followed] = useState(() => new FollowedProjects())
  useEffect(() => followed.follow(open), [followed, open])
  useEffect(() => () => followed.follow([]), [followed])
  const known = useStore(followed.contents)
  return useMemo(() => new Map(open.map(({ id }) => [id, known.get(id) ?? nothingYet])), [open, known])
}

class FollowedProjects {
  readonly contents = new Store<ReadonlyMap<string, ProjectContents>>(new Map())
  readonly #stops = new Map<string, () => void>()

  /** Goes on with those that it follows already, which need no second reading. */
  readonly follow = (projects: readonly ProjectSummary[]): void => {
    for (const [id, stop] of this.#stops) {
      if (projects.some((project) => project.id === id)) continue
      stop()
      this.#stops.delete(id)
    }
    for (const project of projects) {
      if (!this.#stops.has(project.id)) this.#stops.set(project.id, this.#start(project))
    }
  }

  #start({ id, repoPath }: ProjectSummary): () => void {
    const plans = plansOf(id)
    const checklists = checklistsOf(id)
    plans.projectPath = repoPath ?? undefined
    const update = () => {
      const contents: ProjectContents = {
        plans: plans.current ?? nothingYet.plans,
        checklists: checklists.current ?? nothingYet.checklists,
        error: plans.failure ?? checklists.failure,
      }
      this.contents.set(new Map(this.contents.getState()).set(id, contents))
    }
    const stops = [plans.subscribe(update), checklists.subscribe(update)]
    update()
    return () => stops.forEach((stop) => stop())
  }
}
