/*
 * Shares the sign-in status and the account operations with everything below AuthProvider. One
 * reading holds the status: it is filled by a request, then replaced by events and by the answer
 * to signing out. Components get it through useAuth, together with the last reading error.
 */
import type { ChannelInput } from '@loomdesk/ipc'
import type { AuthSessionStatus } from '@loomdesk/ipc/areas/auth'
import { createContext, useContext, useMemo, useState, type ReactNode } from 'react'
import { invoke, onEvent } from '../../ipc/index.ts'
import { SharedReading, useStore } from '../../store/index.ts'

interface Auth extends Readonly<ReturnType<typeof describeOperations>> {
  /** Null until it has been read once. */
  status: AuthSessionStatus | null
  /** Why it could not be read the last time. */
  statusError: string | null
}

const AuthContext = createContext<Auth | null>(null)

export function AuthProvider({ children }: { children: ReactNode }) {
  // Passes the function itself, so the reading is created on mount and kept across renders.
  const [reading] = useState(createReading)
  const { value, error } = useStore(reading)
  const operations = useMemo(() => describeOperations(reading), [reading])
  // Memoised so that consumers render again only when the status, the error or the operations
  // change.
  const auth = useMemo(() => ({ status: value ?? null, statusError: error, ...operations }), [value, error, operations])
  return <AuthContext value={auth}>{children}</AuthContext>
}

/** Who is signed in. */
export function useAuth(): Auth {
  const auth = useContext(AuthContext)
  if (!auth) throw new Error('useAuth se ha usado fuera de <AuthProvider>')
  return auth
}

function createReading(): SharedReading<AuthSessionStatus> {
  const reading = new SharedReading<AuthSessionStatus>({
    read: () => invoke('auth:status'),
    follow: () =>
      onEvent((event) => {
        // The event carries the whole status, so no further request is needed.
        if (event.kind === 'auth-status') reading.publish(event.payload)
      }),
  })
  return reading
}

/** Refusals are answers with `ok` false. What becomes of a success is told by the status. */
function describeOperations(reading: SharedReading<AuthSessionStatus>) {
  // `reload` is handed over detached from its object, so it must work without `this`.
  return {
    refresh: reading.reload,
    signIn: (email: string, password: string) => invoke('auth:signIn', { email, password }),
    signUp: (account: ChannelInput<'auth:signUp'>) => invoke('auth:signUp', account),
    requestPasswordReset: (email: string) => invoke('auth:requestPasswordReset', { email }),
    resendVerification: (email: string) => invoke('auth:resendVerification', { email }),
    signInWithGoogle: () => invoke('auth:signInWithGoogle'),
    // Publishes the answer as the new status at once, without waiting for an event.
    signOut: async () => reading.publish(await invoke('auth:signOut')),
  }
}
