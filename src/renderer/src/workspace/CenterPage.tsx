import { ArrowLeft } from 'lucide-react'
import type { ReactNode } from 'react'
import { IconButton, Spinner } from '../components/ui/index.ts'
import { useTranslation } from '../i18n/index.ts'
import { useSessionsError, useSessionsLoaded } from '../components/sessions/index.ts'
import type { Commands } from './commands.ts'
import { PanelCard } from './PanelCard.tsx'
import { SessionHeader } from './SessionHeader.tsx'
import type { Navigation } from './useNavigation.ts'
import type { WorkspaceViews } from './views.ts'

interface CenterPageProps {
  views: WorkspaceViews
  navigation: Navigation
  commands: Commands
  /** What stands first in the strip at the top when there is no sidebar. */
  wayBack: ReactNode
}

/** A session, or the place where a new one begins. */
export function CenterPage({ views, navigation, commands, wayBack }: CenterPageProps) {
  const { session, draft, openSession, openNewSession, openSettings } = navigation
  if (session) {
    return (
      <PanelCard
        header={
          <>
            {wayBack}
            <SessionHeader session={session} settings={commands.settings} MenuItems={views.SessionMenuItems} />
          </>
        }
        className="[&>header]:border-b [&>header]:border-border"
      >
        <views.Session sessionId={session.id} onNewSession={openNewSession} onOpenSettings={openSettings} />
      </PanelCard>
    )
  }
  return (
    <PanelCard header={wayBack}>
      <OnceListed>
        <views.Draft
          key={draft?.openedAt}
          folder={draft?.folder}
          onCreated={openSession}
          onOpenSettings={openSettings}
        />
      </OnceListed>
    </PanelCard>
  )
}

interface SettingsCenterProps extends Pick<CenterPageProps, 'views' | 'navigation' | 'commands'> {
  section: string
  hasBackButton: boolean
}

export function SettingsCenter({ views, navigation, commands, section, hasBackButton }: SettingsCenterProps) {
  const { t } = useTranslation()
  const { openSettings } = navigation
  return (
    <PanelCard
      header={
        <>
          {hasBackButton && <IconButton icon={ArrowLeft} label={t('common.back')} onClick={() => openSettings()} />}
          <h1 className="truncate px-2 font-semibold">{commands.settings.label}</h1>
        </>
      }
    >
      <views.Settings section={section} onSectionChange={openSettings} />
    </PanelCard>
  )
}

/** Holds back what stands where there is no session, until it is known that there is none. */
function OnceListed({ children }: { children: ReactNode }) {
  const isLoaded = useSessionsLoaded()
  const error = useSessionsError()
  if (isLoaded || error !== null) return children
  return (
    <div className="grid h-full place-items-center">
      <Spinner />
    </div>
  )
}
