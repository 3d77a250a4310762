/*
 * Puts the cards of the permission settings in order. Those for new sessions, the classifier,
 * shared plans and commands show in any case, whereas the three in the middle need an open session
 * and give way to a hint without one.
 */
import { useTranslation } from '../../i18n/index.ts'
import { useSelectedSession } from '../sessions/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { AllowedTools } from './AllowedTools.tsx'
import { CommandPatternList } from './CommandPatternList.tsx'
import { FileAccess } from './FileAccess.tsx'
import { NewSessionMode } from './NewSessionMode.tsx'
import { PlanAgentsAccess } from './PlanAgentsAccess.tsx'
import { RiskClassifierSwitch } from './RiskClassifierSwitch.tsx'
import { SessionAllowed } from './SessionAllowed.tsx'

/** What agents may do without asking: in every session, in the open session's project, and in that session alone. */
export function PermissionsSection() {
  const { t } = useTranslation()
  const session = useSelectedSession()
  // The keys make React build a card anew when its subject changes. SessionAllowed depends on
  // that, because `usePermissionReading` keeps the `read` of its first picture and would go on
  // listing the earlier session. The prefix `allowed-` keeps its key apart from that of its
  // neighbour FileAccess.
  return (
    <>
      <NewSessionMode />
      <RiskClassifierSwitch />
      {session ? (
        <>
          <FileAccess key={session.id} session={session} />
          <SessionAllowed key={`allowed-${session.id}`} sessionId={session.id} />
          <AllowedTools key={session.projectPath} projectPath={session.projectPath} />
        </>
      ) : (
        <p className="text-muted">{t('permissions.selectSession')}</p>
      )}
      <PlanAgentsAccess />
      <SectionCard title={t('permissions.commands')}>
        <CommandPatternList
          configKey="permissions.bashAllow"
          title={t('permissions.allowedCommands')}
          hint={t('permissions.allowedCommandsHint')}
        />
        <CommandPatternList
          configKey="permissions.bashDeny"
          title={t('permissions.deniedCommands')}
          hint={t('permissions.deniedCommandsHint')}
          danger
        />
      </SectionCard>
    </>
  )
}
