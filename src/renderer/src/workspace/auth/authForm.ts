import type { AuthFailure, AuthSessionStatus } from '@loomdesk/ipc/areas/auth'
import { AUTH_PASSWORD_MAX_LENGTH, AUTH_PASSWORD_MIN_LENGTH, COUNTRY_CODES } from '@loomdesk/ipc/constants/auth'

export interface AuthFormState {
  view: 'signIn' | 'signUp' | 'forgot'
  name: string
  lastName: string
  email: string
  password: string
  confirmPassword: string
  /** A country code, or empty. */
  country: string
  busy: boolean
  error: AuthFailure | null
  /** A mail is on its way, and its notice stands in the place of the form. */
  sent: { kind: 'signUp' | 'reset'; email: string } | null
}

export const initialAuthFormState: AuthFormState = {
  view: 'signIn',
  name: '',
  lastName: '',
  email: '',
  password: '',
  confirmPassword: '',
  country: suggestCountry(navigator.language),
  busy: false,
  error: null,
  sent: null,
}

export type AuthTextField = 'name' | 'lastName' | 'email' | 'password' | 'confirmPassword' | 'country'

export type AuthFormAction =
  | { type: 'field/changed'; field: AuthTextField; value: string }
  | { type: 'view/changed'; view: AuthFormState['view'] }
  | { type: 'submit/started' }
  | { type: 'failed'; error: AuthFailure }
  | { type: 'mail/sent'; kind: 'signUp' | 'reset'; email: string }
  | { type: 'mail/dismissed' }

export function authFormReducer(state: AuthFormState, action: AuthFormAction): AuthFormState {
  switch (action.type) {
    case 'field/changed':
      return { ...state, [action.field]: action.value, error: null }
    case 'view/changed':
      return { ...initialAuthFormState, view: action.view, email: state.email, country: state.country }
    case 'submit/started':
      return { ...state, busy: true, error: null }
    case 'failed':
      return { ...state, busy: false, error: action.error }
    case 'mail/sent': {
      const { kind, email } = action
      return { ...state, busy: false, error: null, password: '', confirmPassword: '', sent: { kind, email } }
    }
    case 'mail/dismissed':
      break
  }
  // A mistyped address is corrected without typing the rest again.
  return { ...state, sent: null, password: '', confirmPassword: '', error: null }
}

/** What a person who opens the application sees first. A session whose status cannot be read again still counts. */
export function gateView(
  status: AuthSessionStatus | null,
  hasFailed: boolean,
): 'loading' | 'error' | 'login' | 'workspace' {
  if (status) return status.signedIn ? 'workspace' : 'login'
  return hasFailed ? 'error' : 'loading'
}

/** Whether the form of the view can be sent. A short password is refused by the service as wrong, not here. */
export function canSubmit(state: AuthFormState): boolean {
  const { view, busy, email, password, confirmPassword, name, lastName } = state
  if (busy || !/^\S+@[^\s@]+\.[^\s@]+$/.test(email.trim())) return false
  if (view === 'forgot') return true
  if (view === 'signIn') return password !== ''
  const hasPassword = password !== '' && password === confirmPassword && signUpPasswordIssue(state) === null
  return hasPassword && name.trim() !== '' && lastName.trim() !== ''
}

export function signUpPasswordIssue({
  password,
  confirmPassword,
}: Pick<AuthFormState, 'password' | 'confirmPassword'>): 'too_short' | 'too_long' | 'mismatch' | null {
  if (password !== '' && password.length < AUTH_PASSWORD_MIN_LENGTH) return 'too_short'
  if (password.length > AUTH_PASSWORD_MAX_LENGTH) return 'too_long'
  return confirmPassword !== '' && confirmPassword !== password ? 'mismatch' : null
}

/** The region of the browser's language: "MX" for "es-MX". */
function suggestCountry(language: string): string {
  const region = new Intl.Locale(language).region ?? ''
  return COUNTRY_CODES.includes(region) ? region : ''
}
