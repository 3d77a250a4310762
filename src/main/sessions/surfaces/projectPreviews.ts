/*
 * Keeps one JSON record per project that says which sessions in which processes use the project's
 * preview partition, and whether that partition still has to be cleared. Registering a use raises
 * the duty to clear; releasing it removes the use but leaves the duty. A cleanup changes the
 * record twice, with the slow clearing in between: the first change claims the cleanup, the second
 * drops the claim and, if the clearing succeeded, the duty as well.
 */
import { join } from 'node:path'
import { assertSafePathSegment } from '@loomdesk/engine-shared'
import { z } from 'zod'
import type { ClearPartition } from './browserSurfaces.ts'
import { changeRecord, newClaim, ownerSchema, registrationSchema, type SurfaceContext } from './surfaceOwner.ts'

/**
 * Loose, so that fields unknown to this schema survive when the record is written back.
 */
const markerSchema = z.looseObject({
  version: z.literal(1),
  projectId: z.string(),
  partitionName: z.string(),
  registration: registrationSchema,
  /** The partition may hold what somebody has signed in with. Stays true when nobody uses it any more. */
  cleanupRequired: z.boolean(),
  cleanup: ownerSchema.optional(),
  uses: z.array(z.looseObject({ sessionId: z.string(), owner: ownerSchema })),
})

type ProjectMarker = z.infer<typeof markerSchema>

/** The browser partition in which the sessions of a project stay signed in to its preview. */
export function projectPreviewPartitionName(projectId: string): string {
  // The name is also stored in the marker, and registering refuses one that differs. With another
  // format here, projects that have a marker could no longer register a preview.
  return `persist:loom-preview-${projectId}`
}

/** Remembers who uses the preview partitions of the projects, and which still hold something to clear. */
export class ProjectPreviews {
  readonly #context: SurfaceContext

  constructor(context: SurfaceContext) {
    this.#context = context
  }

  registerProjectPreview(projectId: string, sessionId: string, partitionName: string): void {
    if (partitionName !== projectPreviewPartitionName(projectId)) {
      throw new Error(`Project ${projectId} preview must use its canonical partition.`)
    }
    this.#context.requireActive()
    this.#change(projectId, (marker) => {
      if (marker && marker.partitionName !== partitionName) {
        throw new Error(`Project ${projectId} preview partition changed unexpectedly.`)
      }
      // Only the claim of a living process refuses. One that a dead process has left is dropped
      // below.
      this.#refuseRunningCleanup(marker)
      return {
        ...(marker ?? newMarker(projectId, 'current')),
        cleanupRequired: true,
        cleanup: undefined,
        uses: [...this.#withoutOwnUse(marker, sessionId), { sessionId, owner: this.#context.owner }],
      }
    })
  }

  releaseProjectPreview(projectId: string, sessionId: string): void {
    this.#context.requireActive()
    // The duty to clear stays, for the partition keeps its content when the last use ends.
    this.#change(projectId, (marker) => marker && { ...marker, uses: this.#withoutOwnUse(marker, sessionId) })
  }

  /** Call it before the project is deleted. Without `clearPartition` it succeeds only when there is nothing to clear. */
  async cleanupProjectPreview(projectId: string, clearPartition?: ClearPartition): Promise<void> {
    const claim = newClaim(this.#context)
    // Stays undefined when there is no duty to clear, which ends the method before any clearing.
    let partitionName: string | undefined
    this.#context.requireActive()
    this.#change(projectId, (marker) => {
      if (!marker?.cleanupRequired) return marker
      this.#refuseRunningCleanup(marker)
      // Uses of dead processes do not count, so a crash cannot block the deletion. A use by this
      // very process does count.
      const use = marker.uses.find(({ owner }) => this.#context.ownerIsAlive(owner))
      if (use) {
        throw new Error(
          `Project ${projectId} preview is still used by session ${use.sessionId} in live process ${use.owner.pid}.`,
        )
      }
      if (!clearPartition) {
        throw new Error(`Project ${projectId} needs desktop preview cleanup before deletion can complete.`)
      }
      partitionName = marker.partitionName
      return { ...marker, cleanup: claim }
    })
    if (partitionName === undefined) return

    // Still false when the clearing throws. The claim is then dropped all the same, but the duty
    // and the uses stay, so that the cleanup can be tried again.
    let isClear = false
    try {
      await clearPartition?.(partitionName)
      isClear = true
    } finally {
      this.#change(projectId, (marker) => {
        // Whoever has lost the claim must not declare the partition cleared.
        if (marker?.cleanup?.token !== claim.token) {
          throw new Error(`Project ${projectId} preview cleanup ownership changed before commit.`)
        }
        const released = { ...marker, cleanup: undefined }
        return isClear ? { ...released, cleanupRequired: false, uses: [] } : released
      })
    }
  }

  /** Adopts a project from before the registry, whose partition may hold anything. */
  adopt(projectId: string): void {
    // An existing marker stays as it is, so adopting a project again does not bring back a duty
    // already fulfilled.
    this.#change(projectId, (marker) => marker ?? newMarker(projectId, 'legacy'))
  }

  #change(projectId: string, change: (marker: ProjectMarker | undefined) => ProjectMarker | undefined): void {
    const path = join(this.#context.folder, 'project-previews', `${assertSafePathSegment(projectId, 'projectId')}.json`)
    // A file that holds the marker of another project counts as invalid.
    const schema = markerSchema.refine((marker) => marker.projectId === projectId)
    changeRecord(path, 'Project preview marker', schema, change)
  }

  #withoutOwnUse(marker: ProjectMarker | undefined, sessionId: string): ProjectMarker['uses'] {
    const { token } = this.#context.owner
    // Both must match for an entry to go: the use of the same session by another process stays.
    return (marker?.uses ?? []).filter((use) => use.sessionId !== sessionId || use.owner.token !== token)
  }

  #refuseRunningCleanup(marker: ProjectMarker | undefined): void {
    if (marker?.cleanup && this.#context.ownerIsAlive(marker.cleanup)) {
      throw new Error(`Project ${marker.projectId} preview cleanup is already in progress.`)
    }
  }
}

function newMarker(projectId: string, registration: ProjectMarker['registration']): ProjectMarker {
  return {
    version: 1,
    projectId,
    partitionName: projectPreviewPartitionName(projectId),
    registration,
    cleanupRequired: true,
    uses: [],
  }
}
