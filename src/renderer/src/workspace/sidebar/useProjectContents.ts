/*
 * Keeps what the open projects hold up to date. The hook passes its projects to one follower per
 * component, which subscribes to the readings of every listed kind and puts the merged result into
 * a store. The hook then picks the open projects out of that store.
 */
import type { ProjectSummary } from '@loomdesk/ipc/areas/project'
import { useEffect, useMemo, useState } from 'react'
import { followEach, joinStops, Store, useStore } from '../../store/index.ts'
import { listItemKinds } from '../panelTabs.ts'
import type { ProjectContents } from './sidebarRows.ts'

const nothingYet: ProjectContents = { items: [], error: null }

/** What the open projects hold, by their ids. Only what is open is read and followed. */
export function useProjectContents(open: readonly ProjectSummary[]): ReadonlyMap<string, ProjectContents> {
  const [followed] = useState(() => new FollowedProjects())
  useEffect(() => followed.follow(open), [followed, open])
  // Apart from the effect above, whose cleanup would run at each change of `open` and stop
  // projects that stay open. This one stops everything when the component goes.
  useEffect(() => () => followed.follow([]), [followed])
  const known = useStore(followed.contents)
  return useMemo(() => new Map(open.map(({ id }) => [id, known.get(id) ?? nothingYet])), [open, known])
}

class FollowedProjects {
  readonly contents = new Store<ReadonlyMap<string, ProjectContents>>(new Map())
  readonly #follow = followEach((_, project: ProjectSummary) => this.#start(project))

  /** Follows these projects alone. Those that are followed already are not read again. */
  follow(projects: readonly ProjectSummary[]): void {
    this.#follow(new Map(projects.map((project) => [project.id, project])))
  }

  #start(project: ProjectSummary): () => void {
    const readings = listItemKinds().map(({ kind, list }) => ({ kind, reading: list.of(project) }))
    const update = () => {
      const contents: ProjectContents = {
        items: readings.flatMap(({ kind, reading }) => (reading.current ?? []).map((item) => ({ kind, item }))),
        error: readings.map(({ reading }) => reading.failure).find((failure) => failure !== null) ?? null,
      }
      // A new map, so that the memo above sees a change. Entries of closed projects stay in it,
      // but the hook only looks up open ones.
      this.contents.set(new Map(this.contents.getState()).set(project.id, contents))
    }
    const stop = joinStops(readings.map(({ reading }) => reading.subscribe(update)))
    // Shows what the readings hold already, without waiting for their first change.
    update()
    return stop
  }
}
