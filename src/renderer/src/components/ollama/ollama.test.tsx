/*
 * Runs the models page, the loading line and the small helpers beside them against a test bridge
 * that plays the part of the main process. The module-level `servers` and `models` are what that
 * bridge reports, and they are read when a request comes in. A test therefore assigns new values
 * first and then sends the event that makes the page ask again; the other order would show the old
 * state. Single answers are replaced with `bridge.answer`, download progress goes through `tell`,
 * and views that the page opens are collected in `opened`.
 */
import type { ModelSource, OllamaModel, OllamaStatus, PullProgress } from '@loomdesk/ipc/areas/ollama'
import type { ProviderSummary } from '@loomdesk/ipc/areas/provider'
import { act, render, screen, waitFor, within } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { beforeEach, expect, test, vi } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { WorkbenchContext, type Workbench } from '../../contributions/index.ts'
import { formatEta, RemainingTime } from './eta.ts'
import { LoadingLine } from './LoadingLine.tsx'
import { suggestModelName } from './modelNames.ts'
import { ModelsPage } from './ModelsPage.tsx'
import { publicKeyCommand } from './publicKeyCommand.ts'

/**
 * Decimal, so that `5 * GB` appears on the page as "5 GB".
 */
const GB = 1e9
/**
 * The id doubles as the name, so a test can find the button and the heading of a server by its id.
 */
const server = (id: string) => ({ id, name: id, type: 'ollama' }) as ProviderSummary
const statusOf = (providerId: string, modelCount = 1): OllamaStatus => ({
  providerId,
  baseUrl: 'http://127.0.0.1:11434',
  version: '0.14.2',
  modelCount,
  loadedCount: 0,
})
/**
 * Fields are laid over a download at 40 % without being reconciled: `pull({ percent: 60 })` still
 * carries 2 of 5 GB.
 */
const pull = (fields: Partial<PullProgress> = {}): PullProgress => ({
  providerId: 'desk',
  model: 'qwen3:8b',
  phase: 'downloading',
  completedBytes: 2 * GB,
  totalBytes: 5 * GB,
  percent: 40,
  ...fields,
})
/**
 * Wrapped in `act`, so React has rendered the progress when this returns and the next line may
 * look without waiting.
 */
const tell = (payload: PullProgress) => act(() => bridge.play({ kind: 'ollama-pull', payload }))

let servers: ProviderSummary[]
let models: OllamaModel[]
const opened: unknown[] = []

beforeEach(() => {
  localStorage.clear()
  opened.length = 0
  servers = [server('desk')]
  models = [{ name: 'gemma:2b', sizeBytes: GB, details: {}, capabilities: ['completion'] }]
  const sources: ModelSource[] = [
    { id: 'ollama', name: 'Ollama', host: '', search: 'none', builtin: true, hidden: false },
    { id: 'hub', name: 'Hub', host: 'hf.co', search: 'huggingface', builtin: true, hidden: false },
  ]
  // `servers` and `models` are answered by functions because tests assign new arrays to these
  // variables; a plain value would stay at the array from the start of the test.
  bridge.answer({
    'provider:list': () => servers,
    'ollama:status': ({ providerId }) => statusOf(providerId, models.length),
    'ollama:list': () => models,
    'ollama:pulls': [],
    'ollama:uploads': [],
    'ollama:sources': () => sources,
    'ollama:catalog': [],
    'ollama:exists': ({ model }) => ({
      fullName: model,
      registryHost: 'registry.test',
      exists: true,
      sizeBytes: 5 * GB,
    }),
  })
})

/**
 * Answers that the first reading depends on have to be registered before this call, since it
 * renders at once. The workbench has nothing but `openView`, which records its arguments as one
 * entry.
 */
function openPage(providerId?: string) {
  const workbench = { openView: (...view: unknown[]) => opened.push(view) } as Partial<Workbench> as Workbench
  render(
    <WorkbenchContext value={workbench}>
      <ModelsPage providerId={providerId} />
    </WorkbenchContext>,
  )
  return userEvent.setup()
}

test('without a server one button leads to it, with several the person chooses', async () => {
  servers = []
  const user = openPage()
  await user.click(await screen.findByRole('button', { name: 'Add an Ollama server' }))
  expect(opened).toEqual([['settings', { section: 'providers', item: 'ollama' }]])

  servers = [server('desk'), server('attic')]
  bridge.answer({
    'ollama:status'({ providerId }) {
      // The one server answers and the other throws, so the list and the page of `attic` have to
      // cope with both at the same time.
      if (providerId === 'desk') return statusOf(providerId)
      throw new Error('http://attic does not answer')
    },
  })
  // Assigning `servers` tells nobody; this event makes the page ask for the list again.
  act(() => bridge.play({ kind: 'provider-models-updated', payload: { providerId: 'desk', ok: true, models: [] } }))
  await user.click(await screen.findByRole('button', { name: /^attic/ }))
  await screen.findByRole('heading', { name: 'attic' })
  await screen.findByText('http://attic does not answer')
  expect(screen.queryByRole('tab')).toBeNull()
  await user.click(screen.getByRole('button', { name: 'All servers' }))
  // The failure arrives while no server is open. An ended transfer leaves the running downloads,
  // so what the row and the server's page say about it comes from `failedPulls`.
  tell(pull({ providerId: 'desk', phase: 'error', error: 'No space left' }))
  await user.click(await screen.findByRole('button', { name: /^desk.*“qwen3:8b” was not downloaded/ }))
  await screen.findByText('“qwen3:8b” was not downloaded: No space left')
  await screen.findByRole('tab', { name: 'Installed 1' })
})

test('downloads come and go with what the server tells, and a failed one can be tried again', async () => {
  const user = openPage()
  await screen.findByText('Knows no tools, so agents cannot use it')
  // `useOllamaStatus` filters by `providerId`, so a download on another server must not appear
  // here.
  tell(pull({ providerId: 'attic' }))
  expect(screen.queryByRole('region')).toBeNull()
  tell(pull())
  tell(pull({ model: 'llama3.1:8b' }))
  // The same server and model as the first download, so it takes that row's place: two bars
  // remain, in their old order, and the first now says 60 %.
  tell(pull({ percent: 60 }))
  const region = within(screen.getByRole('region', { name: '2 downloads on their way' }))
  expect(region.getAllByRole('progressbar').map((bar) => bar.getAttribute('aria-label'))).toEqual([
    'qwen3:8b',
    'llama3.1:8b',
  ])
  region.getByText('60%')

  tell(pull({ model: 'llama3.1:8b', phase: 'cancelled' }))
  // Set before `done` is told, because `done` is what makes the status and the models reload, and
  // they read this variable then.
  models = [...models, { name: 'qwen3:8b', sizeBytes: 5 * GB, details: {} }]
  tell(pull({ phase: 'done' }))
  await screen.findByRole('tab', { name: 'Installed 2' })
  expect(screen.queryByRole('region')).toBeNull()

  const asked: string[] = []
  bridge.answer({ 'ollama:pull': ({ model }) => void asked.push(model) })
  // A refusal by the registry also brings up the command that prints the key. It is the local one,
  // as `statusOf` reports a loopback address.
  tell(pull({ phase: 'error', error: 'The registry answered 403: denied' }))
  screen.getByText('cat ~/.ollama/id_ed25519.pub')
  await user.click(screen.getByRole('button', { name: 'Try again' }))
  // New progress for the same transfer takes the failure out of `failedPulls`, so no alert may be
  // left.
  tell(pull())
  expect(asked).toEqual(['qwen3:8b'])
  expect(screen.queryByRole('alert')).toBeNull()
})

test('a server that answers again is shown as soon as its download goes on, or the person comes back', async () => {
  let isThere = false
  // The list has to start with a waiting download. Only when a known entry has `isWaiting` and its
  // next progress has not does the store ask for the status again, which is how `tell(pull())`
  // below brings the server back.
  bridge.answer({
    'ollama:pulls': [pull({ phase: 'manifest', percent: 0, isWaiting: true })],
    'ollama:status'({ providerId }) {
      if (!isThere) throw new Error('Is it running?')
      return statusOf(providerId, models.length)
    },
  })
  openPage()
  await screen.findByText('Is it running?')
  isThere = true
  tell(pull())
  await screen.findByRole('tab', { name: 'Installed 1' })
  expect(screen.queryByText('Is it running?')).toBeNull()

  models = []
  // No event from the bridge this time: coming back to the window alone has to trigger the reload.
  act(() => void window.dispatchEvent(new Event('focus')))
  await screen.findByRole('tab', { name: 'Installed 0' })
})

test('a name is looked up once the person has typed it, and what is missing differs from what nobody could ask', async () => {
  // Just the two functions behind the typing delay are faked, and the fake clock also moves along
  // with the real one, so that waiting for elements still gets on.
  vi.useFakeTimers({ shouldAdvanceTime: true, toFake: ['setTimeout', 'clearTimeout'] })
  const asked: string[] = []
  const pulled: string[] = []
  bridge.answer({
    'ollama:exists'({ model, sourceId }) {
      asked.push(`${sourceId} ${model}`)
      // Throwing stands for a registry that could not be asked, while `exists: false` is a
      // definite no. The page must word the two differently.
      if (model === 'unknown') throw new Error('Cannot reach registry.test')
      return { fullName: model, registryHost: 'registry.test', exists: model !== 'qwen33', sizeBytes: 5 * GB }
    },
    'ollama:pull': ({ model }) => void pulled.push(model),
    'ollama:search': [{ name: 'hf.co/ada/coder', source: 'huggingface', downloads: 1200 }],
    'ollama:quantizations': ['Q4_K_M', 'Q8_0'],
  })
  // user-event pauses between keys with `setTimeout`, which is faked here, so it is given the
  // means to move the clock itself.
  const user = userEvent.setup({ advanceTimers: (ms) => void vi.advanceTimersByTime(ms) })
  openPage()
  const field = await screen.findByRole('searchbox')
  // Each key cancels the timer of the one before, and the 500 ms at the end are exactly the delay
  // of `useDelayedAnswer`. A text is thus asked for once, when complete.
  const write = async (text: string) => {
    await user.clear(field)
    await user.type(field, text)
    await act(() => vi.advanceTimersByTimeAsync(500))
  }
  await write('qwen33')
  await screen.findByText('“qwen33” does not exist at registry.test')
  expect(screen.queryByRole('button', { name: 'Download' })).toBeNull()
  await write('unknown')
  await screen.findByText(/^It could not be looked up: Cannot reach/)
  await write('small coder')
  await write('hf.co/ada/letters')
  // "small coder" is missing because a space makes it words to search. The last name went to `hub`
  // although that source was not chosen, as it begins with the host of `hub`.
  expect(asked).toEqual(['ollama qwen33', 'ollama unknown', 'hub hf.co/ada/letters'])
  await write('small coder')

  await user.selectOptions(screen.getByRole('combobox', { name: 'Where to look' }), 'Hub')
  await act(() => vi.advanceTimersByTimeAsync(500))
  await user.click(await screen.findByRole('button', { name: 'Choose hf.co/ada/coder' }))
  await act(() => vi.advanceTimersByTimeAsync(500))
  // The chosen quantization becomes the tag of the name, which is why `hf.co/ada/coder:Q8_0` is
  // what gets downloaded below.
  await user.selectOptions(await screen.findByRole('combobox', { name: 'Quantization' }), 'Q8_0')
  await act(() => vi.advanceTimersByTimeAsync(500))
  await screen.findByText('Found at registry.test · 5 GB')
  await user.type(field, '{Enter}')
  await waitFor(() => expect(pulled).toEqual(['hf.co/ada/coder:Q8_0']))
  expect(localStorage.getItem('loomdesk.ollama.lastSourceId')).toBe('hub')
  vi.useRealTimers()
})

test('an upload asks before it takes the place of an installed model', async () => {
  const uploads: unknown[] = []
  // The folder holds a file only for a request with the ending `.gguf`, so finding its button also
  // proves that the dialog passes the ending on.
  bridge.answer({
    'folder:list': { folders: [] },
    'folder:browse': ({ fileEnding } = {}) => ({
      path: '/home/ada',
      parent: '/home',
      home: '/home/ada',
      drives: ['/'],
      folders: [],
      files: fileEnding === '.gguf' ? [{ name: 'Letters.GGUF', path: '/home/ada/Letters.GGUF', sizeBytes: GB }] : [],
    }),
    'ollama:upload'({ model, filePath, replace = false }) {
      // The first attempt goes without `replace` and is answered with the name it would overwrite;
      // only the confirmed second one carries `true`.
      uploads.push([model, filePath, replace])
      return replace ? {} : { wouldReplace: 'letters:latest' }
    },
  })
  const user = openPage()
  await user.click(await screen.findByRole('tab', { name: 'From a file' }))
  await user.click(screen.getByRole('button', { name: 'Choose a file' }))
  await user.click(await screen.findByRole('button', { name: /^Letters.GGUF/ }))
  await user.click(await screen.findByRole('button', { name: 'Upload' }))
  await screen.findByRole('dialog', { name: 'Replace “letters:latest”?' })
  await user.click(screen.getByRole('button', { name: 'Replace' }))
  const path = '/home/ada/Letters.GGUF'
  await waitFor(() =>
    expect(uploads).toEqual([
      ['letters', path, false],
      ['letters', path, true],
    ]),
  )
})

test('a message that waits for its model can be stopped, also on a page that was opened meanwhile', async () => {
  const loading = { model: 'qwen3:8b', providerName: 'desk', startedAt: Date.now() }
  const stopped: string[] = []
  bridge.answer({ 'ollama:loading': loading, 'session:stop': ({ sessionId }) => void stopped.push(sessionId) })
  render(<LoadingLine sessionId="s" />)
  await screen.findByText('Loading qwen3:8b on desk')
  await userEvent.click(screen.getByRole('button', { name: 'Stop' }))
  expect(stopped).toEqual(['s'])
  // The line goes when the event for its session says that nothing is loading any more.
  act(() => bridge.play({ kind: 'ollama-loading', sessionId: 's', payload: { loading: null } }))
  expect(screen.queryByText(/^Loading/)).toBeNull()
})

test('the remaining time follows the speed of the last seconds', () => {
  const remaining = new RemainingTime()
  const at = (seconds: number, completedBytes: number, fields: Partial<PullProgress> = {}) => {
    remaining.add(pull({ totalBytes: 10_000, completedBytes, ...fields }), seconds * 1000)
    return remaining.getState()
  }
  // After two seconds 20 bytes are there, so 10 per second; the other 9,980 take 998 s. The first
  // two readings are too early for an estimate.
  expect([at(0, 0), at(1, 10), at(2, 20)]).toEqual([undefined, undefined, 998])
  // From here on, it is five times as fast.
  for (let second = 3; second <= 20; second++) at(second, 20 + (second - 2) * 50)
  // 970 bytes are done and 9,030 are left, which at 50 per second is 180.6 s, rounded up to 181.
  // An average over all 21 seconds would give about 196 s, so the slow start must no longer count.
  expect(at(21, 970)).toBe(181)
  // No estimate outside the download itself, and another model starts measuring afresh.
  expect([at(22, 970, { phase: 'verifying' }), at(23, 0, { model: 'other' })]).toEqual([undefined, undefined])
  expect([4, 70, 4_800].map(formatEta)).toEqual(['5 s', '2 min', '1 h 20 min'])
})

// An address that cannot be parsed falls back to the local command. For a remote one only the host
// name reaches `ssh`, without port or path.
test.each([
  ['http://localhost:11434', 'cat ~/.ollama/id_ed25519.pub'],
  ['http://[::1]:11434', 'cat ~/.ollama/id_ed25519.pub'],
  ['not an address', 'cat ~/.ollama/id_ed25519.pub'],
  ['https://models.example.com:8443/ollama', 'ssh models.example.com cat ~/.ollama/id_ed25519.pub'],
])('the key of the server at %s is printed by "%s"', (baseUrl, command) => {
  expect(publicKeyCommand(baseUrl)).toBe(command)
})

test('a file gives its model a name', () => {
  // Only the last ending is dropped, so `.Q4` stays, and backslashes separate folders too.
  expect(suggestModelName(String.raw`C:\Models\My-Letters.Q4.GGUF`)).toBe('my-letters.q4')
})
