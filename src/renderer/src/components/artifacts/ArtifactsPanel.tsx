/*
 * Shows either the list of what belongs to a session or project, or the one thing opened from it.
 * What is open is held in a store for each owner, outside the components. Choosing something in
 * the list, or following a link from an opened thing, sets that store, and going back clears it.
 * `ShownTarget` then picks the panel by the kind of the target, and kept, exported and outside
 * files share one that needs just a source.
 */
import { useCallback, useMemo } from 'react'
import { useStore } from '../../store/index.ts'
import { DocumentPanel, SourcePanel } from '../documents/DocumentPanel.tsx'
import { artifactExportSource, deliverableSource, externalFileSource } from '../documents/documentSource.ts'
import { useSession } from '../sessions/index.ts'
import { ArtifactList } from './ArtifactList.tsx'
import { ArtifactPanel } from './ArtifactPanel.tsx'
import { DesignPreview } from './DesignPreview.tsx'
import { type OpenTarget, openTargetOf } from './panelTargets.ts'

/** What people and agents have made for a session and its project: one thing, or the list of all. */
export function ArtifactsTab({ sessionId }: { sessionId: string }) {
  // Undefined while the session is not known or has no project; the panel then falls back to the
  // session's own view.
  const projectId = useSession(sessionId)?.projectId
  return <ArtifactsPanel owner={sessionId} sessionId={sessionId} projectId={projectId} />
}

/** The same for a project without a conversation. */
export function ProjectArtifacts({ projectId }: { projectId: string; id: string }) {
  return <ArtifactsPanel owner={projectId} projectId={projectId} />
}

interface ArtifactsPanelProps {
  /** For whom the panel remembers what is open. */
  owner: string
  /**
   * Missing when the panel belongs to a project without a conversation.
   */
  sessionId?: string
  projectId: string | undefined
}

function ArtifactsPanel({ owner, sessionId, projectId }: ArtifactsPanelProps) {
  // The hooks below count on getting the same store for the same owner at each render.
  const selection = openTargetOf(owner)
  const target = useStore(selection)
  const close = useCallback(() => selection.set(undefined), [selection])
  if (target) {
    // The key is the whole target, so another target mounts a new panel and no state of the former
    // one is carried over.
    return (
      <ShownTarget
        key={JSON.stringify(target)}
        {...{ target, sessionId }}
        onOpen={(other) => selection.set(other)}
        onBack={close}
      />
    )
  }
  // The project's view has the artifacts of its sessions as well, also of deleted ones.
  const view = projectId === undefined ? { sessionId } : { projectId }
  // Documents are addressed by another key than artifacts: project 'shop' gives `projectFilesId`
  // here and `projectId` in the view.
  const library = projectId === undefined ? { sessionId } : { projectFilesId: projectId }
  // When the project becomes known, the key changes from the session to the project and the list
  // starts afresh.
  return (
    <ArtifactList
      key={JSON.stringify(view)}
      {...{ view, library, sessionId }}
      onOpen={(other) => selection.set(other)}
    />
  )
}

interface ShownTargetProps {
  target: OpenTarget
  sessionId: string | undefined
  onOpen(target: OpenTarget): void
  onBack(): void
}

function ShownTarget({ target, sessionId, onOpen, onBack }: ShownTargetProps) {
  switch (target.kind) {
    case 'artifact':
      return (
        <ArtifactPanel view={target.scope} artifactId={target.artifactId} name={target.name} {...{ onOpen, onBack }} />
      )
    case 'design':
      // The target is spread after its scope, so its own fields win where both have one.
      return <DesignPreview {...target.scope} {...target} onBack={onBack} />
    case 'document':
      // A link to another document stays in the same library. Its name is the end of the path:
      // 'notes/plan.md' gives 'plan.md'.
      return (
        <DocumentPanel
          library={target.scope}
          path={target.path}
          onOpen={(path) => onOpen({ ...target, path, name: path.slice(path.lastIndexOf('/') + 1) })}
          onBack={onBack}
        />
      )
    case 'artifactExport':
    case 'deliverable':
    case 'external':
      return <FilePanel {...{ target, sessionId, onBack }} />
  }
}

interface FilePanelProps {
  target: Extract<OpenTarget, { kind: 'artifactExport' | 'deliverable' | 'external' }>
  sessionId: string | undefined
  onBack(): void
}

function FilePanel({ target, sessionId = '', onBack }: FilePanelProps) {
  // Keeps one source object across renders, so `SourcePanel` gets a new one just when the target
  // or the session changes.
  const source = useMemo(() => {
    if (target.kind === 'external') return externalFileSource(sessionId, target)
    if (target.kind === 'deliverable') return deliverableSource(sessionId, target)
    // An exported file is found through its artifact's scope, without the session.
    return artifactExportSource({ view: target.scope, artifactId: target.artifactId, fileName: target.fileName })
  }, [target, sessionId])
  return <SourcePanel source={source} onBack={onBack} />
}
