import { render } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { VirtuosoMockContext } from 'react-virtuoso'
import { AuthProvider } from '../components/account/index.ts'
import { AppStoreProvider } from '../components/sessions/index.ts'
import { ToastHost } from '../components/ui/index.ts'
import { Workspace } from './index.ts'
import './workspace.contribution.ts'

/** Draws the whole window, high enough for every line of its sidebar, and answers who uses it. */
export function renderWorkspace() {
  render(
    <VirtuosoMockContext value={{ viewportHeight: 600, itemHeight: 28 }}>
      <AuthProvider>
        <AppStoreProvider>
          <Workspace />
        </AppStoreProvider>
      </AuthProvider>
      <ToastHost />
    </VirtuosoMockContext>,
  )
  return userEvent.setup()
}
