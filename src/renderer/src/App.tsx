import { AuthProvider } from './components/account/index.ts'
import { DraftView } from './components/composer/index.ts'
import { AppStoreProvider } from './components/sessions/index.ts'
import { SettingsPage, SettingsSidebar } from './components/settings/index.ts'
import { RenderErrorBoundary, ToastHost } from './components/ui/index.ts'
import './contributions/all.ts'
import { ConversationMenuItems, SessionView } from './SessionView.tsx'
import { useLanguage } from './store/index.ts'
import { AuthGate, Workspace, type WorkspaceViews } from './workspace/index.ts'

const views: WorkspaceViews = {
  Session: SessionView,
  SessionMenuItems: ConversationMenuItems,
  Draft: DraftView,
  Settings: SettingsPage,
  SettingsSidebar,
}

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
