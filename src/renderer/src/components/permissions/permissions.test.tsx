/*
 * Tests the permission settings through the whole settings page, with a bridge that answers from
 * the variables below. A test changes these variables and then plays an event, upon which the
 * cards read again and the page has to follow. Elements are found by their English texts, so a new
 * wording in `permissions.texts.ts` can break a test here.
 */
import type { AlwaysAllowEntry, ScopeSnapshot, SessionAllowance } from '@loomdesk/ipc/areas/permission'
import { render, screen, waitFor, within } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { beforeEach, expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import '../../contributions/all.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { sessionOf } from '../sessions/sessions.fixture.ts'
import { SettingsPage } from '../settings/SettingsPage.tsx'

let config: Record<string, unknown>
let allowed: AlwaysAllowEntry[]
let allowedInSession: SessionAllowance[]
let scope: ScopeSnapshot
/**
 * Counts the readings of the scope, so that a test can tell that a failed change caused no new
 * one.
 */
let scopeReads: number
let isDiskFull: boolean

// Everything is set anew, since the tests replace these values and the bridge's answers close over
// the variables, not over their first contents.
beforeEach(() => {
  config = { 'permissions.bashAllow': ['npm test'], 'permissions.bashDeny': ['git push'] }
  allowed = [{ toolName: 'editor' }, { toolName: 'run_commands', commandPattern: 'npm run build' }]
  allowedInSession = []
  scopeReads = 0
  isDiskFull = false
  scope = {
    roots: [
      { path: '/work', origin: 'user', access: 'read' },
      { path: '/work', origin: 'user', access: 'write' },
    ],
    rules: [{ kind: 'write', pattern: '/work/dist', action: 'deny', origin: 'user' }],
    outsideAction: 'ask',
    quick: 'normal',
    errors: [],
  }
  bridge.answer({
    'session:list': [sessionOf('greeter')],
    'config:get': ({ key }: { key: string }) => config[key],
    'config:set': ({ key, value }) => {
      // It throws before anything is stored or announced, as a failed write must leave both the
      // value and the page as they were.
      if (isDiskFull) throw new Error('disk full')
      config[key] = value
      announce(key)
    },
    'permission:scopeGet': () => {
      scopeReads += 1
      return scope
    },
    'permission:alwaysAllowList': () => allowed,
    'permission:sessionAllowedList': () => allowedInSession,
  })
})

/**
 * `followPermissions` heeds only keys that begin with `permissions.`, so a change of `defaultMode`
 * makes no permission list read again.
 */
const announce = (key: string) => bridge.play({ kind: 'config-changed', payload: { keys: [key] } })

async function show() {
  render(
    <AppStoreProvider>
      <SettingsPage section="permissions" />
    </AppStoreProvider>,
  )
  // This line stands for the tool `editor` in the list of the open session's project. Once it is
  // there, session and allowances have arrived, and the tests may use `getBy` queries at once.
  await screen.findByText('all edits')
  return userEvent.setup()
}

/**
 * `textContent` joins the parts of a line without a space, which is why the tests expect texts
 * such as “/workreading allowed”.
 */
const lines = (name: string | RegExp) =>
  within(screen.getByRole('region', { name }))
    .queryAllByRole('listitem')
    .map(({ textContent }) => textContent)

test('people choose the mode in which sessions begin, and a model that checks it, also before there is one', async () => {
  config.defaultMode = 'ask'
  // Without a session `show` would wait in vain for the project's allowances, so this test renders
  // the page itself.
  bridge.answer({ 'session:list': [] })
  render(
    <AppStoreProvider>
      <SettingsPage section="permissions" />
    </AppStoreProvider>,
  )
  const field = await screen.findByRole('combobox', { name: 'Mode in which they begin' })
  await screen.findByText('Asks before each step that you have not allowed.')
  await userEvent.selectOptions(field, 'Edit freely')
  await screen.findByText('Edits files by itself, asks before it runs commands.')
  expect(config.defaultMode).toBe('auto')
  await userEvent.click(screen.getByRole('switch', { name: 'Have a model check it first' }))
  expect(config['permissions.auxiliaryRiskClassifier']).toBe(true)
})

test('the access to files shows what holds, and another preset only once it is stored', async () => {
  const user = await show()
  // The two roots for `/work`, one for reading and one for writing, come out as a single line.
  expect(lines('Access to files')).toEqual(['/workreading and writing allowed', '/work/distwriting refused'])
  isDiskFull = true
  await user.click(screen.getByRole('radio', { name: 'Strict' }))
  await waitFor(() => expect(screen.getByRole('radio', { name: 'Normal', checked: true })).toBeTruthy())
  expect(scopeReads).toBe(1)

  isDiskFull = false
  // The bridge does not work out a scope from the config. What the next reading returns therefore
  // has to be in place before the click that sets it off.
  scope = { ...scope, quick: 'estricto', roots: scope.roots.slice(0, 1), rules: [] }
  await user.click(screen.getByRole('radio', { name: 'Strict' }))
  await screen.findByRole('radio', { name: 'Strict', checked: true })
  expect(lines('Access to files')).toEqual(['/workreading allowed'])

  // Without `quick` no preset fits, so the page has to explain this and leave all radio buttons
  // unchecked.
  const { quick: _, ...tuned } = scope
  scope = tuned
  announce('permissions.pathRules')
  await screen.findByText(/None of these describes/)
  expect(screen.queryByRole('radio', { checked: true })).toBeNull()
})

test('what was allowed for good can be taken back, and a project’s rules count once they are trusted', async () => {
  const sha256 = 'a'.repeat(64)
  const rules = { projectPath: '/work', sha256, roots: [], rules: [], trusted: false }
  scope = { ...scope, projectRules: rules }
  const revoked: unknown[] = []
  bridge.answer({
    'permission:alwaysAllowRevoke': (entry) => {
      revoked.push(entry)
      // The first entry goes, whichever was asked for, so the test has to take them back from the
      // top. The list shrinks before the event is played, because the event leads to the next
      // reading.
      allowed = allowed.slice(1)
      announce('permissions.alwaysAllow')
      return true
    },
    'permission:trustProjectRules': ({ trusted }) => {
      scope = { ...scope, projectRules: { ...rules, trusted } }
      bridge.play({ kind: 'confirmation-changed', payload: { kind: 'permissions' } })
    },
  })
  const user = await show()
  screen.getByRole('button', { name: 'Take back: all edits' }).focus()
  await user.keyboard('{Enter}')
  // The removed button was worked by keyboard, so the focus moves to the one that has taken its
  // place.
  await waitFor(() => expect(hasFocus('Take back: npm run build')).toBe(true))
  await user.keyboard('{Enter}')
  await screen.findByText(/answer with “Always”/)
  // No line is left now, and the focus falls back to the last control that remains in the card,
  // its own button.
  expect(hasFocus('Always allowed in work')).toBe(true)
  // A pattern is listed as `commandPattern` but sent back as `command`, together with the project
  // it belongs to.
  expect(revoked).toEqual([
    { projectPath: '/work', toolName: 'editor' },
    { projectPath: '/work', toolName: 'run_commands', command: 'npm run build' },
  ])

  await user.click(screen.getByRole('button', { name: 'Trust these rules' }))
  await user.click(await screen.findByRole('button', { name: 'Stop trusting them' }))
  await screen.findByRole('button', { name: 'Trust these rules' })
})

test('what was allowed for the session is named, and goes when it is taken back', async () => {
  const file: SessionAllowance = { path: '/etc/hosts', kind: 'read', fileOnly: true }
  allowedInSession = [
    file,
    { toolName: 'deploy', owner: 'plugin:ops', isStep: true },
    { toolName: 'fetch_web_content', commandPattern: 'a.org' },
    { toolName: 'browser_navigate', commandPattern: 'localhost:3000' },
  ]
  bridge.answer({
    'permission:sessionAllowedRevoke': ({ allowance, sessionId }) => {
      // The file stands first in the list, so this removes just the entry that the test takes
      // back.
      allowedInSession = allowedInSession.slice(1)
      bridge.play({ kind: 'session-allowance-revoked', sessionId, payload: allowance })
    },
  })
  const user = await show()
  await user.click(await screen.findByRole('button', { name: 'Take back: reading /etc/hosts' }))
  await waitFor(() => expect(screen.queryByText('reading /etc/hosts')).toBeNull())
  expect(screen.getByText('steps of deploy that you have confirmed')).toBeTruthy()
  expect(screen.getByText('reading pages of a.org')).toBeTruthy()
  expect(screen.getByText('opening pages of localhost:3000')).toBeTruthy()
})

test('rules for commands are added once, without blanks around them, and removed', async () => {
  const user = await show()
  const field = screen.getByRole('textbox', { name: 'Never run' })
  await user.type(field, '  {Enter}')
  // The field still holds the two blanks from before. Trimmed, the text equals the rule that
  // exists, so the list stays at one entry.
  await user.type(field, 'git push {Enter}')
  expect(config['permissions.bashDeny']).toEqual(['git push'])
  await user.clear(field)
  await user.type(field, ' rm -rf {Enter}')
  await waitFor(() => expect(config['permissions.bashDeny']).toEqual(['git push', 'rm -rf']))
  await user.click(screen.getByRole('button', { name: 'Remove “git push”' }))
  await user.click(screen.getByRole('button', { name: 'Remove “npm test”' }))
  // The region holds both lists. With “npm test” gone from the allowed ones and “git push” from
  // the denied ones, one line is left.
  await waitFor(() => expect(lines('Commands')).toEqual(['rm -rf']))
  expect(config).toMatchObject({ 'permissions.bashDeny': ['rm -rf'], 'permissions.bashAllow': [] })
})

/**
 * `getByRole` throws while there is no such button, which `waitFor` takes as a reason to try
 * again.
 */
function hasFocus(name: string): boolean {
  return document.activeElement === screen.getByRole('button', { name })
}
