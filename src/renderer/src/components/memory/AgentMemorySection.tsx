import type { MemoryPlace } from '@loomdesk/ipc/areas/memory'
import type { Project } from '@loomdesk/ipc/areas/project'
import { useMemo } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { folderNameOf } from '../folders/index.ts'
import { useSelectedSession, useSessions } from '../sessions/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { MemoryEditor } from './MemoryEditor.tsx'
import { keyOfPlace } from './projectMemory.ts'

/** What agents remember of the open session's project. */
export function AgentMemorySection() {
  const { t } = useTranslation()
  const session = useSelectedSession()
  if (!session) return <p className="text-muted">{t('memory.selectSession')}</p>
  return <MemoryCard sessionId={session.id} projectPath={session.projectPath} />
}

/** What agents remember of a project, whatever session is open. */
export function ProjectMemorySection({ project: { id, repoPath } }: { project: Pick<Project, 'id' | 'repoPath'> }) {
  const { t } = useTranslation()
  // All sessions share the project's memory. A stable choice keeps typed text when another session works.
  const [session] = useSessions()
    .filter((other) => other.projectId === id)
    .toSorted((a, b) => a.id.localeCompare(b.id))
  const projectPath = session?.projectPath ?? repoPath
  if (!projectPath) return <p className="text-muted">{t('memory.startSession')}</p>
  return <MemoryCard sessionId={session?.id} projectId={id} projectPath={projectPath} />
}

interface MemoryCardProps {
  /** Stands for the project where there is one. */
  sessionId: string | undefined
  projectId?: string
  projectPath: string
}

function MemoryCard({ sessionId, projectId = '', projectPath }: MemoryCardProps) {
  const { t } = useTranslation()
  const place = useMemo<MemoryPlace>(
    () => (sessionId === undefined ? { projectId, projectPath } : { sessionId }),
    [sessionId, projectId, projectPath],
  )
  const project = folderNameOf(projectPath)
  return (
    <SectionCard title={t('memory.of', { project })}>
      <MemoryEditor key={keyOfPlace(place)} place={place} project={project} />
    </SectionCard>
  )
}
