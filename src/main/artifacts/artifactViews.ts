import type { ArtifactItem, ArtifactOwner, FolderArtifact } from '@loomdesk/ipc/areas/artifacts'
import type { DesignContext } from './designScopes.ts'
import type { ArtifactManifest } from './manifests.ts'

/** From where artifacts are seen, with the folder in which they lie. */
export type ArtifactView =
  | { kind: 'session'; projectPath: string; sessionId: string; projectId: string | null }
  | { kind: 'project'; projectPath: string; projectId: string }

/** How a view has an artifact. */
export type ArtifactPlace = Pick<ArtifactItem, 'section' | 'actions'>

type SessionExists = (sessionId: string) => boolean

const nothing = { edit: false, delete: false, moveToProject: false, returnToSession: false, categorize: false }
const everything = { ...nothing, edit: true, delete: true, categorize: true }
/** What can be done with an artifact whose session is gone. Nobody goes on writing it until the project takes it. */
const orphan = { ...nothing, delete: true, moveToProject: true, categorize: true }

/** Answers nothing for an artifact that the view does not see. */
export function placeArtifact(
  view: ArtifactView,
  owner: ArtifactOwner,
  sessionExists: SessionExists,
): ArtifactPlace | undefined {
  if (view.kind === 'session') {
    if (owner.kind === 'session') {
      if (owner.sessionId !== view.sessionId) return undefined
      return { section: 'session', actions: { ...everything, moveToProject: view.projectId !== null } }
    }
    return owner.projectId === view.projectId ? { section: 'project', actions: nothing } : undefined
  }
  if (owner.kind === 'project') {
    if (owner.projectId !== view.projectId) return undefined
    return { section: 'project', actions: { ...everything, returnToSession: sessionExists(owner.sessionId) } }
  }
  if (sessionExists(owner.sessionId)) return undefined
  if (owner.projectId === null) return { section: 'unowned', actions: orphan }
  return owner.projectId === view.projectId ? { section: 'project', actions: orphan } : undefined
}

/** Places an artifact that a change has taken out of the view. */
export function placeOutside(owner: ArtifactOwner): ArtifactPlace {
  return { section: owner.kind, actions: nothing }
}

/** The view in which somebody who sees it in a folder can open it. */
export function findOpeningView(
  owner: ArtifactOwner,
  { projectId }: ArtifactView,
  sessionExists: SessionExists,
): FolderArtifact['openAs'] {
  if (owner.kind === 'session' && sessionExists(owner.sessionId)) return { sessionId: owner.sessionId }
  const opening = owner.projectId ?? projectId
  return opening === null ? null : { projectId: opening }
}

export function describeOwner({ dueño: owner }: ArtifactManifest): ArtifactOwner {
  const { sessionId } = owner
  return owner.tipo === 'sesion'
    ? { kind: 'session', sessionId, projectId: owner.projectId }
    : { kind: 'project', projectId: owner.projectId, sessionId }
}

/** The place for which a view's artifacts get their design. */
export function designContextOf(view: ArtifactView): DesignContext {
  const { projectId, projectPath } = view
  return { sessionId: view.kind === 'session' ? view.sessionId : null, projectId, folderPath: projectPath }
}
