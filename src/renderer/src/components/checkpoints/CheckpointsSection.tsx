/*
 * Shows the selected session's checkpoints in a settings card that closes the view once the list
 * is done, and renders nothing without a session.
 */
import { useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useSelectedSession } from '../sessions/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { CheckpointList } from './CheckpointList.tsx'

/** The checkpoints of the open session. */
export function CheckpointsSection() {
  const { t } = useTranslation()
  const { closeView } = useWorkbench()
  // Its id is also the list's key, so another session gets a new list without the old one's state.
  const session = useSelectedSession()
  return (
    session && (
      <SectionCard title={t('checkpoints.title')}>
        <CheckpointList key={session.id} sessionId={session.id} onDone={closeView} />
      </SectionCard>
    )
  )
}
