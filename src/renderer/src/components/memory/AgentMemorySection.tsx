import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { useTranslation } from '../../i18n/index.ts'
import { folderNameOf } from '../folders/index.ts'
import { useSelectedSession, useSessions } from '../sessions/index.ts'
import { SectionCard } from '../settings/SectionCard.tsx'
import { MemoryEditor } from './MemoryEditor.tsx'

/** What agents remember of the open session's project. */
export function AgentMemorySection() {
  const { t } = useTranslation()
  const session = useSelectedSession()
  return session ? <MemoryCard session={session} /> : <p className="text-muted">{t('memory.selectSession')}</p>
}

/** What agents remember of a project, whatever session is open. */
export function ProjectMemorySection({ projectId }: { projectId: string }) {
  const { t } = useTranslation()
  // They all know the same. It is always the same one, so that nobody loses what they type when another one works.
  const [session] = useSessions()
    .filter((other) => other.projectId === projectId)
    .toSorted((a, b) => a.id.localeCompare(b.id))
  return session ? <MemoryCard session={session} /> : <p className="text-muted">{t('memory.startSession')}</p>
}

function MemoryCard({ session: { id, projectPath } }: { session: SessionSummary }) {
  const { t } = useTranslation()
  const project = folderNameOf(projectPath)
  return (
    <SectionCard title={t('memory.of', { project })}>
      <MemoryEditor key={id} sessionId={id} project={project} />
    </SectionCard>
  )
}
