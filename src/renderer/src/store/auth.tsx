/*
 * Holds one sign-in status for the whole page in a module-level `SharedReading` and hands it to
 * components through a React context. The status comes from reading `auth:status`, from
 * `auth-status` events and from the answer to a sign-out, and all of these end in `reading`.
 * `AuthProvider` subscribes to it, so `useAuth` works only below that provider.
 */
import type { AuthSessionStatus, ChannelInput } from '@loomdesk/ipc'
import { createContext, useContext, useMemo, useSyncExternalStore, type ReactNode } from 'react'
import { invoke, onEvent, onReconnect } from '../ipc/index.ts'
import { SharedReading } from './sharedReading.ts'

const reading: SharedReading<AuthSessionStatus> = new SharedReading({
  read: () => invoke('auth:status'),
  follow(onChange) {
    const stops = [
      onEvent((event) => {
        // The event carries the new status, so it is published as it is, while a reconnect only
        // signals through `onChange` that something may have changed.
        if (event.kind === 'auth-status') reading.publish(event.payload)
      }),
      onReconnect(onChange),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  },
})

// Refusals are answers with `ok` false. What becomes of a success is told by the status.
const operations = {
  refresh: reading.reload,
  signIn: (email: string, password: string) => invoke('auth:signIn', { email, password }),
  signUp: (account: ChannelInput<'auth:signUp'>) => invoke('auth:signUp', account),
  requestPasswordReset: (email: string) => invoke('auth:requestPasswordReset', { email }),
  resendVerification: (email: string) => invoke('auth:resendVerification', { email }),
  signInWithGoogle: () => invoke('auth:signInWithGoogle'),
  // When the call fails, nothing is published and the status shown stays.
  signOut: async () => reading.publish(await invoke('auth:signOut')),
}

interface Auth extends Readonly<typeof operations> {
  /** Null until it has been read once. */
  status: AuthSessionStatus | null
  /** Why it could not be read the last time. */
  statusError: string | null
}

const AuthContext = createContext<Auth | null>(null)

export function AuthProvider({ children }: { children: ReactNode }) {
  const { value, error } = useSyncExternalStore(reading.subscribe, reading.getState)
  // Stays the same object until value or error changes, so that a new drawing of the provider
  // alone does not redraw the users of the context.
  const auth = useMemo(() => ({ status: value ?? null, statusError: error, ...operations }), [value, error])
  return <AuthContext value={auth}>{children}</AuthContext>
}

/** Who is signed in. */
export function useAuth(): Auth {
  const auth = useContext(AuthContext)
  if (!auth) throw new Error('useAuth se ha usado fuera de <AuthProvider>')
  return auth
}
