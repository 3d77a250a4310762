/*
 * Builds the component tree from the outside in: error boundary, account, gate, session store,
 * workspace. Importing contributions/all.ts is done for its side effects alone. Toasts stand
 * beside the account provider, so they can appear before anyone has signed in.
 */
import { AuthProvider } from './components/account/index.ts'
import { AppStoreProvider } from './components/sessions/index.ts'
import { RenderErrorBoundary, ToastHost } from './components/ui/index.ts'
import './contributions/all.ts'
import { MarkedTextMenu } from './components/ui/MarkedTextMenu.tsx'
import { isRemoteClient } from './ipc/index.ts'
import { useLanguage } from './store/index.ts'
import { AuthGate, Workspace } from './workspace/index.ts'
import { useZoomKeys } from './components/settings/useZoomKeys.ts'
import { useFailureNotice } from './contributions/useFailureNotice.ts'

/** The whole interface. Without an account, nothing inside the gate exists. */
export function App() {
  // These hooks run above AuthProvider, so none of them may call useAuth, which throws there.
  useLanguage()
  useFailureNotice()
  useZoomKeys()
  return (
    <RenderErrorBoundary>
      <AuthProvider>
        <AuthGate>
          <AppStoreProvider>
            <Workspace />
          </AppStoreProvider>
        </AuthGate>
      </AuthProvider>
      <ToastHost />
      {!isRemoteClient && <MarkedTextMenu />}
    </RenderErrorBoundary>
  )
}
