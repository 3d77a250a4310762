import { useTranslation } from '../../i18n/index.ts'
import { folderNameOf } from '../folders/index.ts'
import { useSelectedSession } from '../sessions/index.ts'
import { SectionCard } from '../settings/SectionCard.tsx'
import { MemoryEditor } from './MemoryEditor.tsx'

/** What agents remember of the open session's project. */
export function AgentMemorySection() {
  const { t } = useTranslation()
  const session = useSelectedSession()
  if (!session) return <p className="text-muted">{t('memory.selectSession')}</p>
  const project = folderNameOf(session.projectPath)
  return (
    <SectionCard title={t('memory.of', { project })}>
      <MemoryEditor key={session.id} sessionId={session.id} project={project} />
    </SectionCard>
  )
}
