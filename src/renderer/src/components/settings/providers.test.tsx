/*
 * Drives the rendered settings page by keyboard and mouse and compares what it shows with what the
 * provider service has stored and what a local test server was asked. A test first sets up its
 * servers, then starts the provider service, then renders the page, because the page needs the
 * service behind it. The list of models beside the page shows whether a change in the settings
 * reaches the places where a model is chosen. Answers come at their own pace, so checks after a
 * change mostly wait for a text or a state.
 */
import { render, screen, waitFor, within } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, onTestFinished, test, vi } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { serve, startProviderService } from '../../../../../test/support/providerService.ts'
import { WorkbenchContext, type Workbench } from '../../contributions/index.ts'
import { setLanguage } from '../../i18n/index.ts'
import { useModelOptions } from '../providers/index.ts'
import { SettingsPage } from './SettingsPage.tsx'
import './settings.contribution.ts'

/**
 * Looked for as plain text in the markup, the fields and the storage, so it has to be a text that
 * nothing else there contains.
 */
const KEY = 'sk-pretend-0123456789'

/** Stands for every place where a model can be chosen. */
function Picker() {
  // Hidden models come with a flag and are not left out of the options, so the list below has to
  // skip them itself.
  const { options } = useModelOptions()
  return (
    <ul aria-label="picker">
      {options.map(({ modelId, hidden, label }) => !hidden && <li key={modelId}>{label}</li>)}
    </ul>
  )
}

/**
 * One method is enough for these tests, and the cast goes through Partial because the rest of the
 * workbench is not there.
 */
const workbench = { openNewSession: vi.fn<Workbench['openNewSession']>() } as Partial<Workbench> as Workbench

/**
 * Gives back the element and does not render it, so that a test can hand it to rerender with
 * another section. The picker and the context around the page keep their place in the tree.
 */
const showSection = (section: string, item?: string) => (
  <WorkbenchContext value={workbench}>
    <Picker />
    <SettingsPage section={section} item={item} />
  </WorkbenchContext>
)

/**
 * An item is the id of a provider, which then opens at once; without one the page starts with the
 * list or the search.
 */
function openSettings(item?: string) {
  render(showSection('providers', item))
  return userEvent.setup()
}

/**
 * Reads the labels at the moment of the call, so a check after a change belongs inside waitFor.
 * Without models it gives an empty array, as queryAllByRole does not throw.
 */
const listOffered = () =>
  within(screen.getByLabelText('picker'))
    .queryAllByRole('listitem')
    .map(({ textContent }) => textContent)

test('the first provider is connected by keyboard, and its models can be chosen at once', async () => {
  // The answer is filed under the path with its query: this provider is asked for up to 1000
  // models, the compatible servers further down at the plain path.
  const server = await serve({ '/v1/models?limit=1000': { data: [{ id: 'large' }, { id: 'small' }] } })
  startProviderService()
  const user = openSettings()
  // The search field gets the focus some time after the first render. Keys pressed before that
  // would go nowhere.
  await waitFor(() => expect(document.activeElement).toBe(screen.getByRole('searchbox')))
  await user.keyboard('anthr{ArrowDown}{Enter}')
  expect(document.activeElement).toBe(screen.getByLabelText('API key'))
  // The missing key is reported without a request to the service.
  await user.keyboard('{Enter}')
  expect(screen.getByRole('alert').textContent).toContain('Enter the API key')

  // The typed address ends in a slash and lacks /v1, and the request must still arrive at
  // /v1/models.
  const address = screen.getByLabelText('Address')
  await user.clear(address)
  await user.type(address, `${server.origin}/`)
  await user.type(screen.getByLabelText(/^API key/), `${KEY}{Enter}`)
  await screen.findByText('Connected. It has 2 models.')
  // A label joins the provider's short name and the model with a hyphen: anth1 and large give
  // anth1-large.
  await waitFor(() => expect(listOffered()).toEqual(['anth1-large', 'anth1-small']))

  // The very first request already carries the key, which also proves that the Enter on the empty
  // field sent none. This provider takes the key in a header of its own, not as a bearer token.
  expect(server.requests[0]?.headers['x-api-key']).toBe(KEY)
  // The markup does not show what a person has typed into an input, so the current values are
  // gathered separately.
  const fields = [...document.querySelectorAll('input')].map(({ value }) => value)
  const stored = [localStorage, sessionStorage].flatMap((storage) => Object.entries(storage))
  expect(JSON.stringify([document.body.outerHTML, fields, stored])).not.toContain(KEY)
  expect(screen.getByText('A key is stored. Enter another one to replace it.')).toBeTruthy()
  // The warning has to come from the typed host alone, before anything is saved or sent.
  await user.clear(address)
  await user.type(address, 'https://other.example/v1')
  expect(screen.getByText(/^The stored key will be sent to other\.example\./)).toBeTruthy()

  // The changed address is not saved, so the way back to the list leads through a dialog.
  await user.click(screen.getByRole('button', { name: 'Providers' }))
  await user.click(within(await screen.findByRole('dialog')).getByRole('button', { name: 'Leave' }))
  await screen.findByRole('button', { name: 'Add a provider' })
})

test('the press that picks the first match does not send its empty form', async () => {
  startProviderService()
  const user = openSettings()
  await waitFor(() => expect(document.activeElement).toBe(screen.getByRole('searchbox')))
  await user.keyboard('anthr{Enter}')
  expect(document.activeElement).toBe(screen.getByLabelText('API key'))
  // An alert would mean that the same press had also submitted the new form, since Enter on an
  // empty key field raises one.
  expect(screen.queryByRole('alert')).toBeNull()
})

// Each row holds a search text and the names that must lead the result, in this order.
test.each([
  ['compatible', ['OpenAI-compatible server']],
  ['openai', ['OpenAI', 'OpenAI-compatible server']],
  ['claude', ['Anthropic']],
])('who looks for a provider by "%s" finds %j first, and few others', async (search, names) => {
  startProviderService()
  const user = openSettings()
  await user.type(await screen.findByRole('searchbox'), search)
  const found = screen.getAllByRole('listitem').map(({ textContent }) => textContent)
  // Compares the beginning of each row, because a row may say more than the name.
  expect(found.slice(0, names.length)).toEqual(names.map((name) => expect.stringMatching(new RegExp(`^${name}`))))
  // At most five rows may remain: a search that merely sorted the whole catalog would fail here.
  expect(found.length).toBeLessThan(6)
})

test('a server is found without the end of its address, and its first session is one step away', async () => {
  const server = await serve({ '/v1/models': { data: [{ id: 'large' }] } })
  startProviderService()
  const user = openSettings()
  await user.click(await screen.findByRole('button', { name: /Any server that speaks/ }))
  // Typed without the path under which the server answers. The page has to find that out and put
  // the full address into the field.
  await user.keyboard(`${server.origin}{Enter}`)
  await screen.findByText(`Connected. It has 1 model. It answers at ${server.url}, which is its address now.`)
  expect(screen.getByLabelText('Address')).toHaveProperty('value', server.url)
  // The address that was found is stored already, so nothing is left to save.
  expect(screen.queryByRole('button', { name: 'Save' })).toBeNull()
  await user.click(screen.getByRole('button', { name: 'Start a session' }))
  // The empty list of arguments is part of the check: the click event must not be passed on as if
  // it were an option.
  expect(workbench.openNewSession).toHaveBeenCalledWith()
})

test('what is typed about a provider is still there after a look at another section, and in no storage', async () => {
  startProviderService()
  const user = userEvent.setup()
  const { rerender } = render(showSection('providers'))
  await user.click(await screen.findByRole('button', { name: /^Anthropic/ }))
  await user.keyboard(KEY)
  rerender(showSection('general'))
  // The field is really gone from the page, so the draft that comes back below cannot have
  // survived in the input itself.
  expect(screen.queryByLabelText('API key')).toBeNull()
  rerender(showSection('providers'))
  expect(await screen.findByLabelText('API key')).toHaveProperty('value', KEY)
  const stored = [localStorage, sessionStorage].flatMap((storage) => Object.entries(storage))
  expect(JSON.stringify(stored)).not.toContain(KEY)

  // Leaving by the dialog gives the draft up, while a change of section keeps it. The form
  // therefore opens empty the next time.
  await user.click(screen.getByRole('button', { name: 'Providers' }))
  await user.click(await screen.findByRole('button', { name: 'Leave' }))
  await user.click(await screen.findByRole('button', { name: /^Anthropic/ }))
  expect(screen.getByLabelText('API key')).toHaveProperty('value', '')
})

test('what is typed about a model is still there after a look at another section', async () => {
  const server = await serve({ '/v1/models': { data: [{ id: 'large' }, { id: 'small' }] } })
  const providers = startProviderService()
  const { id } = await providers.upsertProvider({ type: 'openai-compatible', name: 'Mine', baseUrl: server.url })
  // Writes the models straight into the record, so the test does not have to connect through the
  // page first.
  await providers.updateRecord(id, () => ({ models: ['large', 'small'] }))
  const user = userEvent.setup()
  const { rerender } = render(showSection('providers', id))
  await user.click(await screen.findByRole('button', { name: /^small/ }))
  await user.type(screen.getByLabelText('Name in the model picker'), 'Quick')
  rerender(showSection('general'))
  // Stored while the draft is out of sight, as another window could do. A save that sent the whole
  // form as it was when opened would wipe out the 9000.
  await providers.updateRecord(id, () => ({ manualModelContextWindows: { small: 9000 } }))
  rerender(showSection('providers'))
  expect(await screen.findByLabelText('Name in the model picker')).toHaveProperty('value', 'Quick')
  await user.click(screen.getByRole('button', { name: 'Save' }))
  await screen.findByRole('button', { name: /^Quick/ })
  // Fields that were not changed here keep what another window has stored.
  expect(providers.requireRecord(id)).toMatchObject({
    modelAliases: { small: 'Quick' },
    manualModelContextWindows: { small: 9000 },
  })
  // Nothing unsaved is left, so coming back shows the list of providers and no longer the model
  // that was edited.
  rerender(showSection('general'))
  rerender(showSection('providers'))
  expect(await screen.findByRole('button', { name: /^Mine/ })).toBeTruthy()
})

test('a refused key is told at its field, and the next one takes its place', async () => {
  // A number as the answer is the HTTP status of the reply.
  const server = await serve({ '/v1/models': 401 })
  const providers = startProviderService()
  const user = openSettings()
  await user.click(await screen.findByRole('button', { name: /Any server that speaks/ }))
  await user.keyboard(`${server.url}{Tab}wrong{Enter}`)
  const refusal = await screen.findByText(/does not accept the API key/)
  const field = screen.getByLabelText(/^API key/)
  // The link between message and field lets a screen reader read out the refusal together with the
  // field.
  expect(field.getAttribute('aria-describedby')).toBe(refusal.id)
  expect(document.activeElement).toBe(field)

  // Nothing is cleared before typing, so the header below shows that the new key replaced the
  // refused one and was not added to its end.
  await user.keyboard(`${KEY}{Enter}`)
  await waitFor(() => expect(server.requests.at(-1)?.headers.authorization).toBe(`Bearer ${KEY}`))
  // Two attempts with one form must leave one provider, not two.
  const [saved, ...others] = providers.listProviders()
  expect(others).toEqual([])
  expect(providers.getProviderApiKey(saved!.id)).toBe(KEY)
})

test('what is wrong with a provider is told in the person’s language, at its field', async () => {
  // Starting a server and closing it gives a well-formed address at which nobody answers.
  const stopped = await serve({})
  await stopped.close()
  startProviderService()
  await setLanguage('es')
  // The language is shared by the tests of this file. The hook sets it back even when a check
  // fails halfway.
  onTestFinished(() => setLanguage('en'))
  const user = openSettings()
  await user.click(await screen.findByRole('button', { name: /Cualquier servidor que use/ }))
  await user.keyboard(`${stopped.url}{Enter}`)
  const unreachable = await screen.findByText(/^No se puede contactar con /)
  expect(screen.getByLabelText('Dirección').getAttribute('aria-describedby')).toBe(unreachable.id)

  // A hyphen separates the short name from the model in the picker, and a short name that has one
  // itself, such as a-b, is refused.
  const alias = screen.getByLabelText('Nombre corto')
  await user.clear(alias)
  await user.type(alias, 'a-b{Enter}')
  const malformed = await screen.findByText(/^Usa hasta 8 letras/)
  expect(alias.getAttribute('aria-describedby')).toBe(malformed.id)

  // The list shows the failed request, too.
  await user.click(screen.getByRole('button', { name: 'Proveedores' }))
  // The refused short name is still unsaved in the form, so the page asks before it leaves.
  await user.click(await screen.findByRole('button', { name: 'Salir' }))
  await screen.findByText(/^No se puede contactar con /)
})

test('nobody waits for a slow server to correct its address, and its late answer counts no more', async () => {
  // Resolved by hand near the end, which keeps the first connection test open for as long as the
  // second one needs.
  const late = Promise.withResolvers<object>()
  const slow = await serve({ '/v1/models': () => late.promise })
  const server = await serve({ '/v1/models': { data: [{ id: 'large' }] } })
  startProviderService()
  const user = openSettings()
  await user.click(await screen.findByRole('button', { name: /Any server that speaks/ }))
  await user.keyboard(`${slow.url}{Enter}`)
  await screen.findByLabelText('Testing the connection…')
  // Clearing the field also puts the focus there, so the keys that follow land in the address
  // while the first test is still running.
  await user.clear(screen.getByLabelText('Address'))
  await user.keyboard(`${server.url}{Enter}`)
  await screen.findByText('Connected. It has 1 model.')
  await waitFor(() => expect(listOffered()).toEqual(['open1-large']))
  // This answer lists no models, so the text about one model could not stay if it were taken over.
  late.resolve({ data: [] })
  expect(screen.getByText('Connected. It has 1 model.')).toBeTruthy()
})

test('a server of one’s own needs only its address, and keeps it when it gets another name', async () => {
  // The models of Ollama are read from its own paths under /api, although the address in the form
  // is the one that ends in /v1.
  const server = await serve({ '/api/tags': { models: [{ name: 'qwen' }] }, '/api/show': {} })
  const providers = startProviderService()
  const user = openSettings()
  await user.click(await screen.findByRole('button', { name: /^Ollama/ }))
  // The form opens with the usual address filled in and focused; it has to be cleared before
  // another is typed.
  expect(document.activeElement).toHaveProperty('value', 'http://localhost:11434/v1')
  await user.clear(document.activeElement!)
  await user.keyboard('nonsense{Enter}')
  expect(screen.getByRole('alert').textContent).toContain('Enter the whole address')
  await user.clear(document.activeElement!)
  await user.keyboard(`${server.url}{Enter}`)
  await screen.findByText('Connected. It has 1 model.')

  const name = screen.getByLabelText('Name')
  await user.clear(name)
  // The name was cleared first but is typed last, so that the Enter behind it submits both fields
  // in one go.
  await user.type(screen.getByLabelText('Tokens a month, in billions'), '0.5')
  await user.type(name, 'Cellar{Enter}')
  await screen.findByRole('heading', { name: 'Cellar' })
  // The limit is stored as a number in the unit of its field: 0.5, not the count of tokens.
  const saved = { type: 'ollama', name: 'Cellar', baseUrl: server.url, monthlyTokenLimitB: 0.5 }
  expect(providers.listProviders()).toMatchObject([saved])

  await user.click(screen.getByRole('button', { name: 'Remove' }))
  // Page and dialog both have a button with this name, so the search is limited to the dialog.
  await user.click(within(screen.getByRole('dialog')).getByRole('button', { name: 'Remove' }))
  await screen.findByRole('heading', { name: 'Connect a model provider' })
  expect(providers.listProviders()).toEqual([])
  expect(listOffered()).toEqual([])
})

test('models are hidden, renamed and corrected, and a change that is not stored is taken back', async () => {
  // One model comes with a context window and the other without, so that an own number can be
  // compared with a reported one.
  const server = await serve({ '/v1/models': { data: [{ id: 'large', context_window: 8000 }, { id: 'small' }] } })
  const providers = startProviderService()
  const user = openSettings()
  await user.click(await screen.findByRole('button', { name: /Any server that speaks/ }))
  await user.keyboard(`${server.url}{Enter}`)
  await user.click(await screen.findByRole('button', { name: 'Hide small from the model picker' }))
  await waitFor(() => expect(listOffered()).toEqual(['open1-large']))

  // Reads the record anew at each call: undefined until the first own number is stored, and an
  // empty object once the last one is removed.
  const contexts = () => providers.listProviders()[0]?.manualModelContextWindows
  // Opens the row of the model, fills the given fields and submits with Enter from the last one.
  // An empty text just clears its field. The row is found by either name, because the model is
  // renamed on the way.
  const edit = async (fields: Record<string, string>) => {
    await user.click(screen.getByRole('button', { name: /^(large|Workhorse)/ }))
    for (const [label, text] of Object.entries(fields)) {
      await user.clear(screen.getByLabelText(label))
      if (text) await user.type(screen.getByLabelText(label), text)
    }
    await user.keyboard('{Enter}')
  }
  const context = 'Context window, in tokens'
  // Capitals must make no difference: LARG has to leave the model large in the list.
  await user.type(screen.getByRole('searchbox'), 'LARG')
  await edit({ [context]: '1.5' })
  expect(screen.getByRole('alert').textContent).toContain('whole number')
  // Closes the row with the refused number, so that the next edit can open it again.
  await user.keyboard('{Escape}')
  // The usual number is not stored as an own one.
  await edit({ [context]: '8000', 'Name in the model picker': 'Workhorse' })
  await waitFor(() => expect(listOffered()).toEqual(['open1-Workhorse']))
  // The server reported 8000, so typing 8000 stores nothing, while the 4000 below is kept as an
  // own number.
  expect(contexts()).toBeUndefined()
  await edit({ [context]: '4000' })
  await waitFor(() => expect(contexts()).toEqual({ large: 4000 }))
  await edit({ [context]: '' })
  await waitFor(() => expect(contexts()).toEqual({}))

  // Who corrects one price leaves the others open, and new hours cost what the others do until somebody says more.
  await user.click(screen.getByRole('button', { name: /^Workhorse/ }))
  await user.type(screen.getByLabelText('Answer'), '1.5 $')
  await user.click(screen.getByRole('button', { name: 'Save' }))
  expect(screen.getByRole('alert').textContent).toContain('Enter an amount')
  // Two presses take away the dollar sign and the space before it, which leaves 1.5.
  await user.type(screen.getByLabelText('Answer'), '{Backspace}{Backspace}')
  for (let count = 0; count < 3; count++) {
    await user.click(screen.getByRole('button', { name: 'Hours with another price' }))
  }
  // Three windows were added; index 2 is the last of them, so two remain.
  await user.click(screen.getAllByRole('button', { name: 'Remove these hours' })[2]!)
  // Hours that hold on no day do not hold on all of them.
  for (const day of ['Mon', 'Tue', 'Wed', 'Thu', 'Fri']) {
    // Index 1 is the second window. It loses all five of its days and must then be missing from
    // what is stored.
    await user.click(screen.getAllByRole('button', { name: day })[1]!)
  }
  await user.click(screen.getAllByRole('button', { name: 'Fri' })[0]!)
  await user.selectOptions(screen.getByLabelText('Sees pictures'), 'Yes')
  await user.click(screen.getByRole('button', { name: 'Save' }))
  await screen.findByText('? / $1.50')
  // Days count from Monday as 1. The first window lost its Friday, which leaves 1 to 4. The hours
  // were not typed, so they are the ones a new window starts with, and no price was entered for
  // them.
  const window = { days: [1, 2, 3, 4], startUtc: '01:00', endUtc: '04:00', pricing: {} }
  expect(providers.listProviders()).toMatchObject([
    { modelPricing: { large: { pricing: { output: 1.5 }, windows: [window] } }, modelVision: { large: 'yes' } },
  ])

  // From here on the request to hide a model fails, after everything before it went through to the
  // service.
  bridge.answer({
    'provider:setHiddenModels': () => {
      throw new Error('disk full')
    },
  })
  await user.click(screen.getByRole('button', { name: 'Hide Workhorse from the model picker' }))
  await screen.findByText('disk full')
  // The button must offer to hide the model again, as it did before the failed attempt.
  expect(screen.getByRole('button', { name: 'Hide Workhorse from the model picker' })).toBeTruthy()
})

test('a model shows the window that holds, and keeps the efforts that another window has declared', async () => {
  const server = await serve({ '/v1/models': { data: [{ id: 'claude-opus-5', context_window: 200_000 }] } })
  const providers = startProviderService()
  const user = openSettings()
  await user.click(await screen.findByRole('button', { name: /Any server that speaks/ }))
  await user.keyboard(`${server.url}{Enter}`)
  // The server reports 200,000, but the row reads 1.0M: for this model the reported number is not
  // the one that holds.
  await user.click(await screen.findByRole('button', { name: /^claude-opus-5.*1\.0M/ }))
  // As a placeholder, the number shows what applies while the field itself stays empty, so a save
  // does not turn it into an own one.
  expect(screen.getByLabelText('Context window, in tokens')).toHaveProperty('placeholder', '1000000')

  const [provider] = providers.listProviders()
  const modelEffortScales = { 'claude-opus-5': 'low-high-max' }
  // Stored while the row is open, so the form still holds an older state. Saving the thinking mode
  // must leave this scale alone.
  await providers.updateRecord(provider!.id, () => ({ modelEffortScales }))
  await user.selectOptions(screen.getByLabelText('Thinking'), 'optional')
  await user.click(screen.getByRole('button', { name: 'Save' }))
  const thinking = { modelThinking: { 'claude-opus-5': 'optional' }, modelEffortScales }
  await waitFor(() => expect(providers.listProviders()).toMatchObject([thinking]))
})

test('one provider opens by itself, and a name that nobody chose follows the language', async () => {
  const service = startProviderService()
  // Stored with the English name from the catalog, which counts as a name that nobody chose; a
  // name such as Mine would stay as it is.
  const { id } = await service.upsertProvider({ type: 'openai-compatible', name: 'OpenAI-compatible server' })
  await setLanguage('es')
  onTestFinished(() => setLanguage('en'))
  const user = openSettings(id)
  await screen.findByRole('heading', { name: 'Servidor compatible con OpenAI' })
  await user.click(screen.getByRole('button', { name: 'Proveedores' }))
  expect(await screen.findByRole('button', { name: /^Servidor compatible con OpenAI/ })).toBeTruthy()
})

test('who has signed in to a plan hears why it has no models', async () => {
  const store = startProviderService()
  const { id } = await store.upsertProvider({ type: 'openai-codex-oauth', name: 'ChatGPT' })
  // One hour ahead, in milliseconds, so the sign-in has not run out during the test.
  const expires = Date.now() + 60 * 60_000
  await store.changeSignIn(id, () => ({ access: 'key', refresh: 'next', expires, email: 'ada@example.com' }))
  openSettings(id)
  await screen.findByText('Signed in as ada@example.com')
  const error = 'Your plan has no models.'
  // Played once the account is on the page. The failure arrives as an event and not as the answer
  // to a request, and its provider id ties it to the opened provider.
  bridge.play({ kind: 'provider-models-updated', payload: { ok: false, providerId: id, error } })
  expect((await screen.findByRole('alert')).textContent).toContain(error)
})
