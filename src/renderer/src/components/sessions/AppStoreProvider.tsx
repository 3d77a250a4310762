/*
 * Creates the one `AppStore` for the tree below it, connects it to the main process and the page's
 * address, and offers hooks to read it. The context carries the store itself, which stays the
 * same, so a component is drawn again through the part it selects and not through the context.
 * Components that only act take `useAppActions` and do not follow the state.
 */
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { createContext, useContext, useEffect, useState, type ReactNode } from 'react'
import { i18n } from '../../i18n/index.ts'
import { invoke, onEvent, onReconnect } from '../../ipc/index.ts'
import { joinStops, tellFailure, useStore } from '../../store/index.ts'
import { forgetSessionAttachmentUploads, reconcileAttachmentUploadSessions } from '../attachments/index.ts'
import { clearPromptHistory } from './promptHistory.ts'
import { clearSessionDraft } from './sessionDrafts.ts'
import { AppStore } from './appStore.ts'
import { readSelectionFromAddress, writeSelectionToAddress } from './selectionInAddress.ts'
import type { SessionsState } from './sessionsReducer.ts'
import { liveRuns } from './useLiveRun.ts'

const StoreContext = createContext<AppStore | null>(null)

/** Keeps the list of sessions for everything inside, and follows the main process while it is on the page. */
export function AppStoreProvider({ children }: { children: ReactNode }) {
  // The function form creates the store once, on the first render, and keeps it for the provider's
  // life.
  const [store] = useState(
    () =>
      new AppStore({
        invoke,
        onEvent,
        onReconnect,
        liveRuns,
        // Drops what was typed in a session: its draft, its prompt history and its uploads. Only
        // the last can fail later, and that is told without holding up the caller.
        forgetWriting(sessionId) {
          clearSessionDraft(sessionId)
          clearPromptHistory(sessionId)
          void tellFailure(forgetSessionAttachmentUploads(sessionId), i18n.t('attachments.notForgotten'))
        },
        // A visible window may still lie behind another one, so focus is required too.
        isInView: () => document.visibilityState === 'visible' && document.hasFocus(),
        now: Date.now,
      }),
  )
  useEffect(() => {
    // The address is read before the subscription below starts writing to it; the other way round,
    // an early change could overwrite the choice it holds.
    store.select(readSelectionFromAddress())
    const stop = joinStops([
      store.subscribe(() => writeSelectionToAddress(store.getState().selectedSessionId)),
      store.start(),
    ])
    // Focus is part of `isInView`, so gaining it calls for another look. Removal needs this same
    // function reference.
    window.addEventListener('focus', store.reviewDrawn)
    void tellFailure(reconcileAttachmentUploadSessions(), i18n.t('attachments.notForgotten'))
    return () => {
      window.removeEventListener('focus', store.reviewDrawn)
      stop()
    }
  }, [store])
  return <StoreContext value={store}>{children}</StoreContext>
}

export const useSessions = () => useAppState(({ sessions }) => sessions)
export const useSessionsLoaded = () => useAppState(({ loaded }) => loaded)
/** Why the list could not be loaded. */
export const useSessionsError = () => useAppState(({ error }) => error)
const useSelectedSessionId = () => useAppState(({ selectedSessionId }) => selectedSessionId)
/**
 * Null matches no id and gives undefined, as does an id that is not in the list.
 */
export const useSession = (sessionId: string | null): SessionSummary | undefined =>
  useAppState(({ sessions }) => sessions.find(({ id }) => id === sessionId))
export const useSelectedSession = (): SessionSummary | null => useSession(useSelectedSessionId()) ?? null

/** Failures reject with a message for the person. */
export function useAppActions(): Pick<AppStore, 'select' | 'refresh' | 'create' | 'remove' | 'getState' | 'watch'> {
  // Returns the whole store; the narrower type alone limits what callers can use.
  return useAppStore()
}

/** `select` picks something that keeps its identity while it has not changed. */
function useAppState<Part>(select: (state: SessionsState) => Part): Part {
  return useStore(useAppStore(), select)
}

function useAppStore(): AppStore {
  const store = useContext(StoreContext)
  if (!store) throw new Error('useStore must be used within <AppStoreProvider>')
  return store
}
