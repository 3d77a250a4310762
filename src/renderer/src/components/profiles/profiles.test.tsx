/*
 * Tests the profile settings through the rendered page, while the bridge answers from the
 * variables `listing`, `saved` and `settings`. `beforeEach` refills these, a test may replace
 * them, and what the page sent is then read from `saved` or `settings`. The bare import of the
 * contribution registers the cards that the page shows. An open draft lives in a store of its
 * module and so outlasts a test, which is why unsaved edits have to be left before a test ends.
 */
import type { AgentProfile, ProfileListing } from '@loomdesk/ipc/areas/profile'
import type { ModelOption } from '@loomdesk/ipc/areas/provider'
import type { ChannelRequest } from '@loomdesk/ipc'
import { fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { beforeEach, expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { SettingsPage } from '../settings/SettingsPage.tsx'
import { EscalationCard } from './EscalationCard.tsx'
import './profiles.contribution.ts'

/**
 * `more` is spread last, so that it can override a default, as `hidden` does for `old`. The tests
 * find models by the label, such as “Model a”.
 */
const model = (modelId: string, more: Partial<ModelOption> = {}): ModelOption => ({
  providerId: 'p',
  providerName: 'Mine',
  alias: 'mine',
  modelId,
  label: `Model ${modelId}`,
  reasoning: { effortLevels: ['low', 'high'], canDisableThinking: false },
  ...more,
})

/**
 * Its only model is the one that the options hide, so the tests can check that a hidden model
 * keeps its name in a profile but is not offered.
 */
const backend: AgentProfile = {
  name: 'backend',
  description: 'Changes services.',
  scope: 'global',
  models: [{ providerId: 'p', modelId: 'old' }],
  tools: [],
  systemPrompt: 'You work on services.',
  path: '/agents/backend.yml',
  shadowed: false,
}

/**
 * The handlers read these variables when they are called, so a test that assigns a new value
 * changes the next answer.
 */
let listing: ProfileListing
let saved: ChannelRequest<'profile:save'>[]
let settings: Record<string, unknown>

// New objects are assigned for each test, so that no profile, saved request or setting carries
// over from the one before.
beforeEach(() => {
  listing = { profiles: [backend], errors: [{ path: '/agents/half.yml', message: 'It ends too early.' }] }
  saved = []
  settings = { 'models.primaryAgent': { mode: 'most_used' } }
  bridge.answer({
    'profile:list': () => listing,
    'profile:tools': [
      { name: 'read_files', description: 'Reads.', isReadOnly: true },
      { name: 'editor', description: 'Writes.', isReadOnly: false },
    ],
    'instructions:list': { rules: [], commands: [] },
    'profile:save'(request) {
      saved.push(request)
      // The listing comes back as it was, so a saved profile does not appear in it. Tests that
      // save wait for the row of `backend` instead, as the sign that the list is back.
      return listing
    },
    'profile:delete'({ path }) {
      // The shorter listing is kept, too, so that a later `profile:list` does not bring the
      // removed profile back.
      listing = { ...listing, profiles: listing.profiles.filter((profile) => profile.path !== path) }
      return listing
    },
    'provider:allModelOptions': [model('a'), model('b'), model('old', { hidden: true })],
    'model:capabilities': ({ modelId }) => ({ known: true, capabilities: modelId === 'a' ? ['images'] : [] }),
    'config:get': ({ key }: ChannelRequest<'config:get'>) => settings[key],
    'config:set': ({ key, value }) => void (settings[key] = value),
  })
})

function show() {
  render(
    <AppStoreProvider>
      <SettingsPage section="profiles" />
    </AppStoreProvider>,
  )
  return userEvent.setup()
}

/**
 * `findByRole` waits for the button, as the cards are loaded lazily and their content depends on
 * answers that arrive later.
 */
const button = (name: RegExp | string) => screen.findByRole('button', { name })

test('a profile is written in a minute, and nothing is missing in it', async () => {
  const user = show()
  await user.click(await button('New profile'))
  await user.type(screen.getByRole('textbox', { name: 'Name' }), 'api')
  await user.type(screen.getByRole('textbox', { name: 'Instructions' }), 'You work.')
  await user.click(await button('Save'))
  await screen.findByText('Say when agents are to use it.')
  // The description was still blank, so the first click on Save must stop at the form and send
  // nothing.
  expect(saved).toEqual([])
  await user.type(screen.getByRole('textbox', { name: 'When to use it' }), 'For services.')
  await user.click(await button('Save'))
  await button(/^backend/)
  const profile = { name: 'api', description: 'For services.', scope: 'global', models: [], systemPrompt: 'You work.' }
  // `toEqual` passes over keys that are undefined, such as `previousPath`, which a new profile
  // does not have. The empty `maxIterations` is left out by `toDraft`.
  expect(saved).toEqual([{ profile }])
})

test('models are offered unless they are hidden, and saved in their order with their effort', async () => {
  const user = show()
  // The name of the row proves that the hidden model is still called by its label.
  await user.click(await button(/^backend Changes services\. Model old · Global$/))
  for (const name of ['Model a', 'Model b']) {
    await user.click(await button('Add a model…'))
    expect(screen.queryByRole('option', { name: 'Model old' })).toBeNull()
    await user.click(screen.getByRole('option', { name }))
  }
  await user.selectOptions(screen.getByRole('combobox', { name: 'Reasoning effort for Model b' }), 'high')
  const row = screen.getByRole('button', { name: 'Move Model b' })
  // One step up takes `b` past `a`: from old, a, b to old, b, a. The effort that was chosen before
  // must move along with it.
  fireEvent.keyDown(row, { key: 'ArrowUp' })
  // Of the two tools in the answer only `read_files` has `isReadOnly` set, so `editor` must be
  // missing in what is saved.
  await user.click(await button('Only those that read'))
  await user.click(await button('Save'))
  await button(/^backend/)
  expect(saved[0]).toMatchObject({
    previousPath: '/agents/backend.yml',
    profile: {
      models: [
        { providerId: 'p', modelId: 'old' },
        { providerId: 'p', modelId: 'b', reasoningEffort: 'high' },
        { providerId: 'p', modelId: 'a' },
      ],
      tools: ['read_files'],
    },
  })
})

// The first round ends with Cancel and must leave the row in place. Only the second, which is
// confirmed, may take it away.
test('a profile goes only after a question, and a broken file is named', async () => {
  const user = show()
  const broken = await screen.findByRole('alert')
  within(broken).getByText('It ends too early.')
  within(broken).getByText('/agents/half.yml')
  await user.click(await button('Remove backend'))
  await user.click(await button('Cancel'))
  await button(/^backend/)
  await user.click(await button('Remove backend'))
  await user.click(await button('Remove'))
  // The row goes once the answer to the deletion is published, not with the click, so the check is
  // repeated until then.
  await expect.poll(() => screen.queryByRole('button', { name: /^backend/ })).toBeNull()
})

/** The person comes back from another program. */
function editFile(description: string) {
  listing = { ...listing, profiles: [{ ...backend, description }] }
  // The listing has to be replaced before this event, since the event makes the page read it
  // again.
  window.dispatchEvent(new Event('focus'))
}

test('what is edited by hand shows in an open profile, and is not overwritten unnoticed', async () => {
  const user = show()
  await user.click(await button(/^backend/))
  editFile('Edited by hand.')
  await screen.findByDisplayValue('Edited by hand.')
  await user.type(screen.getByRole('textbox', { name: 'Instructions' }), ' Well.')
  // Nothing had been typed when the file changed, so the page took over the new fields. The first
  // keystroke then stores them as `read`, and there is nothing to conflict with.
  expect(screen.queryByText(/The file was changed/)).toBeNull()
  editFile('Edited again.')
  // Now the draft is edited, its `read` says “Edited by hand.” and the file says “Edited again.”,
  // so the two differ and the warning must appear.
  await screen.findByText(/The file was changed/)
  // What is not saved would be open in the next test, too.
  await user.click(await button('Agent profiles'))
  await user.click(await button('Leave'))
})

test('people see who tries a failed task again, and change the order', async () => {
  // The models are emptied because the effort of the profile itself is meant to count here, not
  // one from a list of models.
  const profiles = [
    ['dear', 'high'],
    ['cheap', 'low'],
    ['odd', 'ultra'],
  ].map(([name = '', reasoningEffort]) => ({ ...backend, name, models: [], reasoningEffort }))
  render(<EscalationCard profiles={profiles} />)
  const user = userEvent.setup()
  // The lower effort comes first: `cheap` has low and `dear` has high. `odd` stays out, as its
  // effort `ultra` is treated as if none were chosen.
  await screen.findByText('cheap → dear')
  await screen.findByText('odd: no reasoning effort is chosen')
  await user.click(screen.getByRole('switch'))
  await user.selectOptions(await screen.findByRole('combobox'), 'odd')
  fireEvent.keyDown(screen.getByRole('button', { name: 'Move odd' }), { key: 'ArrowUp' })
  await user.click(screen.getByRole('button', { name: 'Take cheap out' }))
  // The setting holds names alone, in their order: `odd` was added and moved up, `cheap` was taken
  // out.
  expect(settings['profiles.escalationOrder']).toEqual(['odd', 'dear'])
  await user.click(screen.getByRole('switch'))
  // Switching off stores null rather than an empty list.
  expect(settings['profiles.escalationOrder']).toBeNull()
})

test('people choose the models that work where nobody has chosen one', async () => {
  const user = show()
  // A field's accessible name holds its current choice as well, so each pattern also checks what
  // was chosen before the click.
  const choose = async (field: RegExp, name: string) => {
    await user.click(await button(field))
    await user.click(await screen.findByRole('option', { name }))
  }
  await choose(/^Main agent: The one that you use most/, 'Model a')
  await choose(/^Auxiliary agent: The model of each session/, 'Model b')
  await choose(/^Vision auxiliary agent: None/, 'Model b')
  // The answer for capabilities lists images for `a` only. The warning does not hold the choice
  // back: `b` is still among the settings below.
  await screen.findByText('Model b takes no pictures. Choose another model.')
  await choose(/^Main agent: Model a/, 'The one that you used last')
  // The whole object is compared, so no other key may have been written, and nothing of the fixed
  // model `a` may remain beside `most_recent`.
  expect(settings).toEqual({
    'models.primaryAgent': { mode: 'most_recent' },
    'models.auxiliaryAgent': { mode: 'fixed', providerId: 'p', modelId: 'b' },
    'models.visionAuxiliaryAgent': { providerId: 'p', modelId: 'b' },
  })
})

test('a chosen model whose provider was removed is called so', async () => {
  const gone = { providerId: 'gone', modelId: 'small' }
  const fixed = { mode: 'fixed', ...gone }
  // Assigned before `show`, so that the first reading already finds the models that are gone. No
  // option has the provider `gone`, so the fields can only show the id `small`.
  settings = {
    'models.primaryAgent': fixed,
    'models.auxiliaryAgent': fixed,
    'models.visionAuxiliaryAgent': gone,
  }
  show()
  for (const field of ['Main agent', 'Auxiliary agent', 'Vision auxiliary agent']) {
    expect(await button(new RegExp(`^${field}: small \\(no longer available\\)`))).toBeTruthy()
  }
})

/**
 * Looks at the page as it is now and gives an empty list where nothing matches, so callers wrap it
 * in `waitFor`.
 */
const complaints = () => screen.queryAllByText(/cannot be read. Choose again/)

test('a damaged choice of models is called so, and can be made again', async () => {
  const damaged = new Set(['models.primaryAgent', 'models.auxiliaryAgent', 'models.visionAuxiliaryAgent'])
  // Replaces the answer for `config:get` alone. The `config:set` from `beforeEach` stays and still
  // writes to `settings`.
  bridge.answer({
    'config:get': ({ key }: ChannelRequest<'config:get'>) => {
      // `damaged` is never emptied, so reading such a key again would fail again. That one
      // complaint goes away must therefore come from the new choice itself.
      if (damaged.has(key)) throw new Error('It is damaged.')
      return settings[key]
    },
  })
  const user = show()
  await waitFor(() => expect(complaints()).toHaveLength(3))
  // The pattern ends at the colon: a field whose setting cannot be read names no current choice.
  await user.click(await button(/^Auxiliary agent:$/))
  await user.click(await screen.findByRole('option', { name: 'The model of each session' }))
  await waitFor(() => expect(complaints()).toHaveLength(2))
  expect(settings['models.auxiliaryAgent']).toEqual({ mode: 'session' })
})
