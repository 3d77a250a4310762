import type { ArtifactAppearance, ArtifactItem, ArtifactScope, ComposedArtifact } from '@loomdesk/ipc/areas/artifacts'
import { invoke, Refusal } from '../../ipc/index.ts'
import { SharedReading } from '../../store/index.ts'
import { followArtifacts } from './artifactFolder.ts'

export interface ShownArtifact extends ComposedArtifact {
  /** A look that it does not have yet. */
  tried: ArtifactAppearance | undefined
}

/** An artifact on screen. It follows whoever works on it, also while the person tries another look. */
export class OpenArtifact {
  readonly place: ArtifactScope & { artifactId: string }
  #tried: ArtifactAppearance | undefined
  /** Null when it is no longer there. */
  readonly #reading = new SharedReading<ShownArtifact | null>({ read: () => this.#read(), follow: followArtifacts })
  readonly getState = this.#reading.getState
  readonly subscribe = this.#reading.subscribe
  readonly reload = this.#reading.reload

  constructor(view: ArtifactScope, artifactId: string) {
    this.place = { ...view, artifactId }
  }

  /** Shows the artifact with another look without changing it. Without a look, it has its own again. */
  async try(look: ArtifactAppearance | undefined): Promise<void> {
    const before = this.#tried
    this.#tried = look
    await this.reload()
    const { error } = this.getState()
    if (error === null || !look) return
    this.#tried = before
    void this.reload()
    throw new Error(error)
  }

  /** Gives it the look that is tried. */
  async apply({ artifact, tried }: ShownArtifact): Promise<ArtifactItem> {
    const request = { ...this.place, expectedDigest: artifact.digest, ...tried }
    const changed = await invoke('artifacts:applyDesign', request)
    await this.try(undefined)
    return changed
  }

  async #read(): Promise<ShownArtifact | null> {
    const tried = this.#tried
    try {
      const composed = await invoke('artifacts:compose', { ...this.place, ...(tried && { appearance: tried }) })
      return { ...composed, tried }
    } catch (error) {
      if (error instanceof Refusal && error.code === 'artifactFailures.noArtifact') return null
      throw error
    }
  }
}
