import { ListChecks } from 'lucide-react'
import { useCallback } from 'react'
import { ChatView, useChatActions, type ComposerHost } from './components/chat/index.ts'
import { DraftView, InputBox } from './components/composer/index.ts'
import { SettingsPage, SettingsSidebar } from './components/settings/index.ts'
import { DropdownMenuItem, ToastHost } from './components/ui/index.ts'
import { useTranslation } from './i18n/index.ts'
import { AppStoreProvider, AuthProvider, useLanguage } from './store/index.ts'
import {
  AuthGate,
  RenderErrorBoundary,
  Workspace,
  type SessionViewProps,
  type WorkspaceViews,
} from './workspace/index.ts'

/** The whole interface. Without an account, nothing inside the gate exists. */
export function App() {
  useLanguage()
  return (
    <RenderErrorBoundary>
      <AuthProvider>
        <AuthGate>
          <AppStoreProvider>
            <Workspace views={views} />
          </AppStoreProvider>
        </AuthGate>
      </AuthProvider>
      <ToastHost />
    </RenderErrorBoundary>
  )
}

const views: WorkspaceViews = {
  Session: SessionView,
  SessionMenuItems: ConversationMenuItems,
  Draft: DraftView,
  Settings: SettingsPage,
  SettingsSidebar,
}

function SessionView({ sessionId, onNewSession, onOpenSettings }: SessionViewProps) {
  const drawComposer = useCallback(
    (host: ComposerHost) => <InputBox {...host} onClear={onNewSession} onOpenSettings={onOpenSettings} />,
    [onNewSession, onOpenSettings],
  )
  return <ChatView sessionId={sessionId} composer={drawComposer} />
}

/** What the conversation on screen can do itself. */
function ConversationMenuItems() {
  const { t } = useTranslation()
  const { available, enabled, summaryOpen, run } = useChatActions()
  return available.map((id) => (
    <DropdownMenuItem key={id} icon={ListChecks} disabled={!enabled[id]} onSelect={() => run(id)}>
      {summaryOpen ? t('workspace.hideSummary') : t('workspace.showSummary')}
    </DropdownMenuItem>
  ))
}
