/*
 * Draws the signed-out screen from one reducer state: the form of the current view, or the mail
 * notice once `sent` is set. Typing and changing the view dispatch actions directly. Sending goes
 * through `submit`, which marks the state busy, runs the request and dispatches the action that
 * comes back. A successful sign-in brings no action, so the form stays busy until the new account
 * status takes the screen away. The Google button uses the same path.
 */
import { AUTH_PASSWORD_MAX_LENGTH, AUTH_PASSWORD_MIN_LENGTH, COUNTRY_CODES } from '@loomdesk/ipc/constants/auth'
import { useEffect, useReducer, useState, type HTMLInputAutoCompleteAttribute } from 'react'
import { Button, Field, InlineError, Input, LoomMark, Select } from '../../components/ui/index.ts'
import { i18n, useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { useAuth } from '../../components/account/index.ts'
import {
  authFormReducer,
  canSubmit,
  initialAuthFormState,
  signUpPasswordIssue,
  type AuthFormAction,
  type AuthFormState,
  type AuthTextField,
} from './authForm.ts'
import { CheckMailNotice } from './CheckMailNotice.tsx'
import { GoogleMark } from './GoogleMark.tsx'

/** Signs in, makes an account, or has a new password set. A success changes the account's status, which ends the screen. */
export function LoginScreen() {
  const { t } = useTranslation()
  const auth = useAuth()
  const [state, dispatch] = useReducer(authFormReducer, initialAuthFormState)
  const { view, busy, error, sent } = state

  // The work resolves to the action that ends the busy state. With undefined, busy stays set, so
  // nothing can be sent a second time while the new status replaces the screen.
  const submit = async (work: () => Promise<AuthFormAction | undefined>) => {
    dispatch({ type: 'submit/started' })
    try {
      const next = await work()
      if (next) dispatch(next)
    } catch {
      // A missing connection is reported as an answer, so an exception is a fault of the service or the application.
      dispatch({ type: 'failed', error: 'server_error' })
    }
  }

  return (
    <main className="h-dvh overflow-y-auto">
      <div className="mx-auto flex min-h-full w-full max-w-90 flex-col justify-center px-4 py-12">
        <LoomMark size="lg" className="mb-4 text-muted" />
        {sent ? (
          <CheckMailNotice
            {...sent}
            onCorrect={() => dispatch({ type: 'mail/dismissed' })}
            onSignIn={() => dispatch({ type: 'view/changed', view: 'signIn' })}
          />
        ) : (
          <>
            <h1 className="mb-1 text-title font-semibold">{t(`auth.title.${view}`)}</h1>
            {view === 'forgot' && <p className="text-muted">{t('auth.forgotHint')}</p>}
            <form
              key={view}
              noValidate
              className="mt-4 flex flex-col gap-4"
              onSubmit={(event) => {
                // Without this the browser would submit the form itself and load the page anew.
                event.preventDefault()
                // The same check disables the button. It is false while busy, so a second request
                // cannot start from the form before the first has ended.
                if (canSubmit(state)) void submit(() => send(state, auth))
              }}
            >
              <FormFields
                state={state}
                onChange={(field, value) => dispatch({ type: 'field/changed', field, value })}
              />
              {error && <InlineError>{t(`auth.errors.${error}`)}</InlineError>}
              <Button type="submit" size="lg" disabled={!canSubmit(state)}>
                {t(`auth.submit.${view}`)}
              </Button>
            </form>
            {view === 'signIn' && (
              <GoogleButton
                disabled={busy}
                onClick={() =>
                  submit(async () => {
                    // A refusal becomes a failed action, which frees the form again. Until then
                    // busy disables this button and the form's own.
                    const answer = await auth.signInWithGoogle()
                    return answer.ok ? undefined : { type: 'failed', error: answer.error }
                  })
                }
              />
            )}
            <ViewLinks view={view} onChange={(next) => dispatch({ type: 'view/changed', view: next })} />
          </>
        )}
      </div>
    </main>
  )
}

/**
 * Turns the form into one call on the account and the answer into the next action. Only a
 * successful sign-in gives undefined; the other two views lead to the mail notice. Exceptions are
 * left to `submit`, which reports them as server_error.
 */
async function send(state: AuthFormState, auth: ReturnType<typeof useAuth>): Promise<AuthFormAction | undefined> {
  const { view, password, country } = state
  const email = state.email.trim()
  if (view === 'signIn') {
    const answer = await auth.signIn(email, password)
    return answer.ok ? undefined : { type: 'failed', error: answer.error }
  }
  if (view === 'forgot') {
    const answer = await auth.requestPasswordReset(email)
    return answer.ok ? { type: 'mail/sent', kind: 'reset', email } : { type: 'failed', error: answer.error }
  }
  const [name, lastName] = [state.name.trim(), state.lastName.trim()]
  // An empty country is the select's entry for none, and goes out as null.
  const answer = await auth.signUp({ name, lastName, email, password, country: country || null })
  // The notice and its resend button work with the address from the answer, not with the typed
  // one.
  return answer.ok
    ? { type: 'mail/sent', kind: 'signUp', email: answer.email }
    : { type: 'failed', error: answer.error }
}

interface FormFieldsProps {
  state: AuthFormState
  onChange(field: AuthTextField, value: string): void
}

function FormFields({ state, onChange }: FormFieldsProps) {
  const { t } = useTranslation()
  const { view } = state
  // Length and repetition are judged only for a new password. At sign-in an existing one is left
  // to the service.
  const issue = view === 'signUp' ? signUpPasswordIssue(state) : null
  const issueText =
    issue && t(`auth.passwordIssues.${issue}`, { min: AUTH_PASSWORD_MIN_LENGTH, max: AUTH_PASSWORD_MAX_LENGTH })

  // One labelled input bound to `state[field]`. A mismatch is shown at the repeated password,
  // too_short and too_long at the password itself. The input type follows from the field's name:
  // the i flag lets the pattern match confirmPassword as well as password.
  const textField = (field: AuthTextField, autoComplete: HTMLInputAutoCompleteAttribute, isFirst = false) => (
    <Field
      label={t(`auth.${field}`)}
      error={field === (issue === 'mismatch' ? 'confirmPassword' : 'password') ? issueText : undefined}
      className="min-w-0 flex-1"
    >
      <Input
        type={field === 'email' ? 'email' : /password/i.test(field) ? 'password' : 'text'}
        autoComplete={autoComplete}
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- the form is all there is on the page
        autoFocus={isFirst}
        value={state[field]}
        onChange={(event) => onChange(field, event.target.value)}
      />
    </Field>
  )

  if (view === 'forgot') return textField('email', 'username', true)
  // Focus goes to the first field still to be filled, so an address brought along from another
  // view puts it in the password. React applies autoFocus on mount only: typing the address flips
  // both flags without moving the focus, and the form's key mounts the fields anew for each view.
  if (view === 'signIn') {
    return (
      <>
        {textField('email', 'username', state.email === '')}
        {textField('password', 'current-password', state.email !== '')}
      </>
    )
  }
  return (
    <>
      <div className="flex gap-3">
        {textField('name', 'given-name', true)}
        {textField('lastName', 'family-name')}
      </div>
      {textField('email', 'username')}
      <Field label={t('auth.country')}>
        <Select
          className="w-full"
          autoComplete="country"
          value={state.country}
          options={[{ value: '', label: t('auth.noCountry') }, ...listCountries()]}
          onChange={(event) => onChange('country', event.target.value)}
        />
      </Field>
      {textField('password', 'new-password')}
      {textField('confirmPassword', 'new-password')}
    </>
  )
}

/**
 * Sorted by the translated name, since the codes do not follow it: DE is Germany in English but
 * Alemania in Spanish. A code without a name is its own label.
 */
function listCountries() {
  const names = new Intl.DisplayNames(i18n.language, { type: 'region' })
  return COUNTRY_CODES.map((value) => ({ value, label: names.of(value) ?? value })).toSorted((a, b) =>
    a.label.localeCompare(b.label, i18n.language),
  )
}

/** Absent where the service does not offer it, or cannot say. */
function GoogleButton(props: { disabled: boolean; onClick(): void }) {
  const { t } = useTranslation()
  const [isOffered, setOffered] = useState(false)
  // Asked once on mount. A failed question is swallowed, so the button simply stays away and no
  // error is shown.
  useEffect(() => {
    invoke('auth:socialProviders').then(
      ({ google }) => setOffered(google),
      () => {},
    )
  }, [])
  if (!isOffered) return null
  return (
    <Button variant="secondary" size="lg" className="mt-3" {...props}>
      <GoogleMark />
      {t('auth.google')}
    </Button>
  )
}

/**
 * Changing the view resets the form except for address and country, so a password typed before is
 * gone on the way back.
 */
function ViewLinks({ view, onChange }: { view: AuthFormState['view']; onChange(view: AuthFormState['view']): void }) {
  const { t } = useTranslation()
  return (
    <div className="-mx-3 mt-4 flex flex-wrap justify-between gap-y-1">
      {view === 'signIn' ? (
        <>
          <Button variant="ghost" onClick={() => onChange('forgot')}>
            {t('auth.forgotPassword')}
          </Button>
          <Button variant="ghost" onClick={() => onChange('signUp')}>
            {t('auth.toSignUp')}
          </Button>
        </>
      ) : (
        <Button variant="ghost" onClick={() => onChange('signIn')}>
          {t('auth.toSignIn')}
        </Button>
      )}
    </div>
  )
}
