/*
 * Tests the gate in front of the workspace and the form logic behind its login screen. Most of the
 * tests render the gate in its provider and act as a person would, while the bridge plays the
 * other side: `answer` sets the replies to calls and `play` sends events. Signed-out replies are
 * set before each test, and a test adds or replaces those it needs. The last tests call the
 * reducer and the checks directly, without rendering.
 */
import type { AccountUser } from '@loomdesk/ipc/areas/auth'
import { act, render, screen } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { beforeEach, expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { AuthProvider } from '../../components/account/index.ts'
import { signedOut } from '../../components/account/account.fixture.ts'
import { authFormReducer, canSubmit, initialAuthFormState, signUpPasswordIssue } from './authForm.ts'
import { AuthGate } from './AuthGate.tsx'

/**
 * Only the address is filled in; the cast covers the user's other fields.
 */
const signedIn = { ...signedOut, signedIn: true, user: { email: 'ada@example.com' } as AccountUser }

// Later answers are added to these: the test of the forgotten password sets only its own reply and
// still starts signed out.
beforeEach(() => bridge.answer({ 'auth:status': signedOut, 'auth:socialProviders': { google: false } }))

/**
 * The status is asked for once the gate is rendered, so a test that needs another first status has
 * to set it before this call.
 */
function openGate() {
  render(
    <AuthProvider>
      <AuthGate>The workspace</AuthGate>
    </AuthProvider>,
  )
  return userEvent.setup()
}

test('nobody gets past the gate without an account, and a lost connection throws nobody out', async () => {
  const user = openGate()
  await screen.findByRole('heading', { name: 'Sign in' })
  bridge.answer({
    'auth:signIn': ({ password }) =>
      password === 'right' ? { ok: true, status: signedIn } : { ok: false, error: 'too_many_requests' },
  })
  await user.type(screen.getByLabelText('Email'), 'ada@example.com')
  await user.type(screen.getByLabelText('Password'), 'wrong{Enter}')
  await screen.findByText('Too many attempts. Wait a few minutes and try again.')
  expect(screen.queryByText('The workspace')).toBeNull()
  // Failing keeps what was typed, so the field now holds "wrong!". Any change to a field clears
  // the error, which is what the next line checks.
  await user.type(screen.getByLabelText('Password'), '!')
  expect(screen.queryByRole('alert')).toBeNull()

  // The event alone opens the gate: the password "right" is never typed in this test.
  act(() => bridge.play({ kind: 'auth-status', payload: signedIn }))
  screen.getByText('The workspace')
  // An unverified status is still signed in, so the workspace stays and only a notice joins it.
  act(() => bridge.play({ kind: 'auth-status', payload: { ...signedIn, unverified: true } }))
  screen.getByText('The workspace')
  await user.click(screen.getByRole('button', { name: 'Dismiss' }))
  expect(screen.queryByText('Account not checked lately')).toBeNull()
})

test('people hear from when their projects are when these had to be repaired', async () => {
  // Noon in UTC is January 1 from twelve hours behind UTC to just under twelve ahead, so the
  // expected date does not depend on the machine's zone within that range.
  const repair = { preservedPath: '/data/account.db.corrupt-0', restoredFrom: '2027-01-01T12:00:00.000Z' }
  bridge.answer({ 'auth:status': { ...signedIn, local: true, repair } })
  const user = openGate()
  await screen.findByText(/^They are back as they were on Jan 1, 2027.*account\.db\.corrupt-0\.$/)
  await user.click(screen.getByRole('button', { name: 'Dismiss' }))
  expect(screen.queryByText(/damaged/)).toBeNull()
})

test.each([
  ['support.lostSettings', /nothing that you had forbidden.*config\.json\.corrupt-0\.$/],
  ['support.restoredSettings', /^They are as they were before.*config\.json\.corrupt-0\.$/],
])('people hear of damaged settings until they have read it: %s', async (damaged, hint) => {
  // Collects what dismissing the notice writes through config:set.
  const kept: unknown[] = []
  bridge.answer({
    'auth:status': signedIn,
    'config:get': ({ key }: { key: string }) => (key === damaged ? '/data/config.json.corrupt-0' : undefined),
    'config:set': ({ value }) => void kept.push(value),
  })
  const user = openGate()
  await screen.findByText(hint)
  await user.click(screen.getByRole('button', { name: 'Dismiss' }))
  expect(screen.queryByText(/damaged/)).toBeNull()
  // Exactly one write, with undefined as its value. That is also what config:get answers for a
  // setting without damage.
  expect(kept).toEqual([undefined])
})

test('people hear of other damaged files until they have read it', async () => {
  const kept: unknown[] = []
  const paths = ['/data/folders.json.corrupt-0', '/data/monitors.json.corrupt-0']
  bridge.answer({
    'auth:status': signedIn,
    'config:get': ({ key }: { key: string }) => (key === 'support.damagedFiles' ? paths : undefined),
    'config:set': ({ value }) => void kept.push(value),
  })
  const user = openGate()
  await screen.findByText('2 files of LoomDesk were damaged on the disk')
  // One notice lists both paths, with nothing but whitespace between them.
  screen.getByText(/folders\.json\.corrupt-0\s+\/data\/monitors\.json\.corrupt-0/)
  await user.click(screen.getByRole('button', { name: 'Dismiss' }))
  expect(screen.queryByText(/damaged/)).toBeNull()
  // This setting is a list, so dismissing writes an empty one. The outer array counts the writes,
  // the inner one is the value.
  expect(kept).toEqual([[]])
})

test('a forgotten password takes only the address, and the notice can be left to correct it', async () => {
  const asked: string[] = []
  bridge.answer({
    'auth:requestPasswordReset': ({ email }) => {
      asked.push(email)
      return { ok: true }
    },
  })
  const user = openGate()
  await user.click(await screen.findByRole('button', { name: 'I forgot my password' }))
  // Misspelt but well formed, so it passes `canSubmit` and can be sent.
  await user.type(screen.getByLabelText('Email'), 'ada@exmple.com')
  await user.click(screen.getByRole('button', { name: 'Send the email' }))
  await screen.findByText('If ada@exmple.com has an account, we emailed it a link to set a new password.')
  await user.click(screen.getByRole('button', { name: 'Correct the address' }))
  // Dismissing the notice clears `sent` and the passwords but keeps the address, so it can be
  // corrected in place.
  expect(screen.getByLabelText('Email')).toHaveProperty('value', 'ada@exmple.com')
  expect(asked).toEqual(['ada@exmple.com'])
  // The known address is filled in, so the password has the focus.
  await user.click(screen.getByRole('button', { name: 'Back to sign in' }))
  expect(document.activeElement).toBe(screen.getByLabelText('Password'))
})

test('an account that cannot be read is not taken for a missing one', async () => {
  // A status call that throws leaves the gate without a status. It then has to show the error and
  // a way to retry, not the login form.
  bridge.answer({
    'auth:status': () => {
      throw new Error('The file is damaged')
    },
  })
  const user = openGate()
  await screen.findByText('The file is damaged')
  // Replaced before the click, so that the retry reads a signed-in status.
  bridge.answer({ 'auth:status': signedIn })
  await user.click(screen.getByRole('button', { name: 'Try again' }))
  expect(await screen.findByText('The workspace')).toBeTruthy()
})

/**
 * Complete for signing in; the rows below change only what they are about.
 */
const form = { ...initialAuthFormState, email: 'ada@example.com', password: 'long enough' }

// A password of one character may be sent at sign-in, since length counts only for a new one. The
// address "ada" fails because the pattern needs an @ and a dot after it, and a name of one space
// is empty once trimmed.
test.each([
  ['signIn', form, true],
  ['signIn', { ...form, password: 'x' }, true],
  ['signIn', { ...form, email: 'ada' }, false],
  ['signIn', { ...form, busy: true }, false],
  ['forgot', { ...form, password: '' }, true],
  ['signUp', { ...form, confirmPassword: 'long enough', name: 'Ada', lastName: 'L' }, true],
  ['signUp', { ...form, confirmPassword: 'long enough', name: ' ', lastName: 'L' }, false],
  ['signUp', { ...form, confirmPassword: 'other', name: 'Ada', lastName: 'L' }, false],
] as const)('%s with %j can be sent: %j', (view, state, isReady) => {
  expect(canSubmit({ ...state, view })).toBe(isReady)
})

test('another view keeps only address and country, and says what is wrong with a password', () => {
  // The starting state holds a password and an error, so the comparison shows that both are
  // dropped.
  const next = authFormReducer({ ...form, country: 'ES', error: 'offline' }, { type: 'view/changed', view: 'signUp' })
  expect(next).toEqual({ ...initialAuthFormState, view: 'signUp', email: 'ada@example.com', country: 'ES' })
  // In order: 5 characters are below the minimum, 129 are above the maximum, and a different
  // repetition is a mismatch. Two empty fields have no issue yet, so an untouched form shows no
  // complaint.
  const issues = [
    ['short', ''],
    ['x'.repeat(129), ''],
    ['long enough', 'other'],
    ['', ''],
  ].map(([password = '', confirmPassword = '']) => signUpPasswordIssue({ password, confirmPassword }))
  expect(issues).toEqual(['too_short', 'too_long', 'mismatch', null])
})
