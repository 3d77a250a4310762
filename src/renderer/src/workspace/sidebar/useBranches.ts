import { useEffect, useMemo, useState } from 'react'
import { contributed, type BranchLine, type BranchPlace, type SidebarBranch } from '../../contributions/index.ts'
import { followEach, joinStops, Store, useStore } from '../../store/index.ts'

/** A line below a folder or a project, with the branch that draws it. */
export interface BranchedLine {
  line: BranchLine
  branch: SidebarBranch
}

/** The lines of all branches, by the folder's path or the project's id. */
export type Branches = ReadonlyMap<string, readonly BranchedLine[]>

const keyOfPlace = ({ folder, projectId }: BranchPlace): string => folder ?? projectId

/** What subjects add below these folders and projects. Only they are read and followed. */
export function useBranches(places: readonly BranchPlace[]): Branches {
  const [followed] = useState(() => new FollowedBranches())
  const key = JSON.stringify(places)
  const same = useMemo(() => JSON.parse(key) as BranchPlace[], [key])
  useEffect(() => followed.follow(same), [followed, same])
  useEffect(() => () => followed.follow([]), [followed])
  return useStore(followed.lines)
}

class FollowedBranches {
  readonly lines = new Store<Branches>(new Map())
  readonly #follow = followEach((key, place: BranchPlace) => this.#start(key, place))

  follow(places: readonly BranchPlace[]): void {
    this.#follow(new Map(places.map((place) => [keyOfPlace(place), place])))
  }

  #start(key: string, place: BranchPlace): () => void {
    const branches = contributed().flatMap(({ sidebarBranch: branch }) =>
      branch ? [{ branch, store: branch.of(place) }] : [],
    )
    const update = () => {
      const lines = branches.flatMap(({ branch, store }) => store.getState().map((line) => ({ line, branch })))
      const known = this.lines.getState()
      if (lines.length > 0 || known.has(key)) this.lines.set(new Map(known).set(key, lines))
    }
    const stop = joinStops(branches.map(({ store }) => store.subscribe(update)))
    update()
    return stop
  }
}
