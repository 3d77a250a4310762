/*
 * Renders the artifact panels on a bridge with prepared answers and checks the rows, the preview
 * frame and the requests that come of it. Before each test the answers, the request log `calls`
 * and the stored groups `filed` are set anew. A test then replaces the answers it cares about and
 * plays events, which stand for changes made elsewhere. The import below has to come first: it
 * puts an IndexedDB into the global scope before the modules after it are evaluated.
 */
import 'fake-indexeddb/auto'
import { localizedError } from '@loomdesk/ipc/page'
import type { ArtifactItem, FolderArtifact } from '@loomdesk/ipc/areas/artifacts'
import type { DocumentEntry } from '@loomdesk/ipc/areas/documents'
import { act, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { VirtuosoMockContext } from 'react-virtuoso'
import { beforeEach, expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { WorkbenchContext, type Workbench } from '../../contributions/index.ts'
import { externalFileSource } from '../documents/documentSource.ts'
import { readFileDraft, saveFileDraft } from '../files/fileDrafts.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { ArtifactsTab, ProjectArtifacts } from './ArtifactsPanel.tsx'
import { openTargetOf } from './panelTargets.ts'

/**
 * Its first letter tells versions apart: the test of looks goes from a digest of a's to one of b's
 * and reads that letter in the preview.
 */
const digest = 'a'.repeat(64)
// Of today, a row says the time alone.
const now = new Date().toISOString()
/**
 * Shared by artifacts of the folder and of the session list. A document takes its `modifiedAt`
 * from here too.
 */
const facts = {
  owner: { kind: 'session', sessionId: 'chat', projectId: 'shop' },
  designId: null,
  categoryId: null,
  exports: [],
  createdBy: 'agent',
  createdAt: now,
  modifiedAt: now,
  bytes: 2000,
  digest,
} as const
/**
 * `exports` is given anew because `as const` makes the one in `facts` readonly. `more` is spread
 * last, so it wins: Sales gets the category 'reports' in place of null.
 */
const artifactOf = (id: string, more: Partial<FolderArtifact> = {}): FolderArtifact => ({
  ...facts,
  exports: [],
  id,
  title: id,
  fileName: `${id}.loomart`,
  openAs: { sessionId: 'chat' },
  ...more,
})
/**
 * The name is what follows the last slash. Without a slash `lastIndexOf` gives -1, so the slice
 * starts at 0 and 'plan.md' stays whole.
 */
const file = (path: string): DocumentEntry => ({
  name: path.slice(path.lastIndexOf('/') + 1),
  path,
  kind: 'file',
  mime: 'text/markdown',
  bytes: 10,
  modifiedAt: facts.modifiedAt,
})
const actions = { edit: true, delete: true, moveToProject: true, returnToSession: false, categorize: true }
/**
 * An item as the session's requests answer it. It is built from the folder's form, with `openAs`
 * taken out and `section` and `actions` put in.
 */
const itemOf = (id: string, more: Partial<ArtifactItem> = {}): ArtifactItem => {
  const { openAs: _, ...artifact } = artifactOf(id)
  return { ...artifact, section: 'session', actions, ...more }
}
const categories = [
  { id: 'reports', name: 'Reports', order: 0 },
  { id: 'offers', name: 'Offers', order: 1 },
]

let calls: unknown[]
/**
 * The outer key is a library as JSON, the inner one a path in it, and the value is the id of a
 * category.
 */
let filed: Record<string, Record<string, string>>
/**
 * Must be the very text that the panel's library object gives as JSON, or the documents would find
 * no groups.
 */
const library = JSON.stringify({ projectFilesId: 'shop' })

beforeEach(() => {
  // What is open is kept per owner outside the components. Left alone, an artifact opened by one
  // test would greet the next one in place of the list.
  openTargetOf('shop').set(undefined)
  calls = []
  // The category 'gone' is not among the answered ones, so lost.md counts as ungrouped. The second
  // library has the same path, to show that groups are kept apart.
  filed = { [library]: { 'plan.md': 'offers', 'lost.md': 'gone' }, other: { 'lost.md': 'offers' } }
  // A batch folder carries its time in milliseconds at the start of its name. The limit of 9e7 is
  // 25 hours: a batch of now holds new.md, and one 1e8 back, nearly 28 hours, holds old.md.
  const temporary = (time: number) => {
    const batch = `.loom-temporary/${time}-00000000-0000-4000-8000-000000000000`
    return {
      ...file(batch),
      kind: 'folder' as const,
      children: [file(`${batch}/${time > Date.now() - 9e7 ? 'new' : 'old'}.md`)],
    }
  }
  bridge.answer({
    'artifacts:list': { items: [], invalid: [], categories },
    'artifacts:listFolder': {
      items: [
        artifactOf('Sales', { categoryId: 'reports' }),
        artifactOf('Menu'),
        artifactOf('Elsewhere', { openAs: null }),
      ],
      invalid: [{ fileName: 'broken.loomart', error: 'It is damaged.' }],
    },
    'documents:list': [
      { ...file('.loom-temporary'), kind: 'folder', children: [temporary(Date.now()), temporary(Date.now() - 1e8)] },
      file('plan.md'),
      file('lost.md'),
    ],
    'documents:linkedFolders': [],
    'config:get': () => filed,
    'config:set': ({ value }) => {
      // Keeps the whole written value, so the next `config:get` answers with it.
      filed = value as typeof filed
    },
    'artifacts:setCategory': (request) => {
      calls.push(request)
      return itemOf(request.artifactId)
    },
    'documents:move': ({ fromPath, toPath }) => void calls.push([fromPath.split('/').at(-1), toPath]),
    'designs:list': {
      designs: [],
      effectiveId: null,
      contextScopes: ['global', 'project'],
      color: null,
      invalid: [],
    },
  })
})

/**
 * The mock context gives the virtual list fixed sizes, as nothing is laid out here. 600 by 28 has
 * room for 21 rows, more than the folder's answers produce.
 */
function show(workbench: Partial<Workbench> = {}, panel = <ProjectArtifacts projectId="shop" id="shop" />) {
  render(
    <VirtuosoMockContext value={{ viewportHeight: 600, itemHeight: 28 }}>
      <WorkbenchContext value={workbench as Workbench}>{panel}</WorkbenchContext>
    </VirtuosoMockContext>,
  )
  return userEvent.setup()
}
/**
 * Cuts the time or date off the end of a row: 'Sales14:05' becomes 'Sales'. The count in a heading
 * such as 'Reports1' stays, since no colon or space stands beside the digit.
 */
const lines = () =>
  [...document.querySelectorAll('[data-row]')].map((line) =>
    line.textContent?.replace(/\d+:\d+.*$|\d+ \w+$|\w+ \d+$/, ''),
  )

/**
 * The composed page as the frame got it, or undefined while no frame is there.
 */
const shown = () => document.querySelector('iframe')?.srcdoc
/**
 * Both events share one `dataTransfer`, so the drop reads what the start of the drag has written.
 * `types` is a getter because it is empty until then.
 */
const drag = (from: string, onto: string) => {
  const held = new Map<string, string>()
  const dataTransfer = {
    setData: (type: string, data: string) => held.set(type, data),
    getData: (type: string) => held.get(type) ?? '',
    get types() {
      return [...held.keys()]
    },
  }
  fireEvent.dragStart(screen.getByText(from).closest('[data-row]')!, { dataTransfer })
  fireEvent.drop(screen.getByText(onto).closest('[data-row]')!, { dataTransfer })
}

test('artifacts and documents stand in their groups, and go to the one on which they are dropped', async () => {
  show()
  await screen.findByText('Sales')
  // Each heading ends in its count: Menu and lost.md make 'Ungrouped2'. Elsewhere, whose `openAs`
  // is null, and old.md from the expired batch get no row.
  await waitFor(() =>
    expect(lines()).toEqual([
      'Reports1',
      'Sales',
      'Offers1',
      'plan.md',
      'Ungrouped2',
      'Menu',
      'lost.md',
      'For one day1',
      'new.md',
    ]),
  )
  screen.getByText(/broken.loomart: It is damaged/)

  // The first two drags must do nothing: Sales is already in Reports, and an artifact cannot go to
  // the group for one day. So five drags leave three requests in `calls`.
  drag('Sales', 'Reports')
  drag('Menu', 'For one day')
  drag('Sales', 'Ungrouped')
  drag('Menu', 'Reports')
  drag('new.md', 'Offers')
  // The group is stored under the path that new.md has after its move, and the entry of plan.md
  // must outlive the write.
  await waitFor(() => expect(filed[library]).toMatchObject({ 'plan.md': 'offers', 'new.md': 'offers' }))
  expect(filed.other).toEqual({ 'lost.md': 'offers' })
  // Ungrouping sends null as the category. The last entry is the move of new.md out of its
  // temporary batch to the top of the library.
  expect(calls).toEqual([
    { sessionId: 'chat', artifactId: 'Sales', expectedDigest: digest, categoryId: null },
    { sessionId: 'chat', artifactId: 'Menu', expectedDigest: digest, categoryId: 'reports' },
    ['new.md', 'new.md'],
  ])
})

test('a look is tried without changing anything, follows the agent meanwhile, and is applied to what was seen', async () => {
  // Stands for the version that is stored now. The answer below reads it at each request, so a
  // test can change the artifact between two requests.
  let current = digest
  bridge.answer({
    'artifacts:compose': ({ artifactId, appearance }) => ({
      artifact: itemOf(artifactId, { digest: current }),
      html: `<p>${current[0]} in ${appearance?.color ?? 'grey'}`,
      ...(appearance?.color && { color: appearance.color }),
    }),
    'artifacts:applyDesign': (request) => {
      // Logs the look that is really applied; trying one goes through `artifacts:compose` and
      // leaves no trace here.
      calls.push(request)
      return itemOf(request.artifactId)
    },
    'artifacts:exportPdf': ({ artifactId }) => {
      // A plain mark in the same log, which shows whether the export came before or after a look
      // was applied.
      calls.push('exported')
      return { artifact: itemOf(artifactId), fileName: 'menu.pdf' }
    },
  })
  const user = show()
  await user.click(await screen.findByText('Menu'))
  await user.click(screen.getByRole('button', { name: 'Change the look' }))
  await user.click(await screen.findByRole('button', { name: 'Coral' }))
  await waitFor(() => expect(shown()).toContain('a in #ab493f'))
  // The agent writes a new version: the digest changes first, then the event makes the panel read
  // again. The preview must show the new text and still the tried colour.
  current = 'b'.repeat(64)
  act(() => bridge.play({ kind: 'artifacts-changed', payload: { artifactId: 'Menu' } }))
  await waitFor(() => expect(shown()).toContain('b in #ab493f'))
  // Up to here two versions were composed with a colour, and nothing was applied.
  expect(calls).toEqual([])
  await user.click(screen.getByRole('button', { name: 'Apply' }))
  await waitFor(() => expect(screen.queryByRole('button', { name: 'Apply' })).toBeNull())
  // The digest sent is that of the version on screen, the b's, and not the one with which the
  // trial began.
  expect(calls).toEqual([{ sessionId: 'chat', artifactId: 'Menu', expectedDigest: current, color: '#ab493f' }])

  // A PDF looks as the person sees it.
  await user.click(await screen.findByRole('button', { name: 'Green' }))
  await waitFor(() => expect(shown()).toContain('b in #306450'))
  await user.click(screen.getByRole('button', { name: 'Make a PDF' }))
  // The first entry is the Apply from above. Making a PDF during a trial applies the tried colour
  // first and then exports, in that order.
  await waitFor(() => expect(calls.slice(1)).toMatchObject([{ color: '#306450' }, 'exported']))
})

test('what tools have kept for a session stands below all else, and is opened as what it is', async () => {
  // Here `createdAt` is a number of milliseconds, while artifacts carry an ISO string.
  const kept = { sizeBytes: 14, digest, createdAt: Date.parse(facts.modifiedAt) }
  const steps = { ...kept, artifactId: 'art_1', name: 'steps.json', mimeType: 'application/json' }
  // Read by both answers below at the time of the request, so a later assignment changes the list
  // and what can be opened from it.
  let listed = [steps]
  bridge.answer({
    'session:list': [],
    'session:artifactList': () => listed,
    'session:artifactOpen': ({ artifactId }) => ({
      contentBase64: btoa(artifactId === 'art_1' ? '{"step":"open"}' : '\x89PNG'),
      preview: listed.find((one) => one.artifactId === artifactId)!,
    }),
  })
  const user = show(
    {},
    <AppStoreProvider>
      <ArtifactsTab sessionId="chat" />
    </AppStoreProvider>,
  )
  await screen.findByText('steps.json')
  // The last two rows are taken, which also proves that the group stands at the end.
  expect(lines().slice(-2)).toEqual(['Kept with the conversation1', 'steps.json'])
  // The new file is seen only after the event below, which makes the open list ask again.
  listed = [{ ...kept, artifactId: 'art_2', name: 'screenshot.png', mimeType: 'image/png' }, steps]
  act(() => bridge.play({ kind: 'deliverables-changed', sessionId: 'chat', payload: {} }))
  await user.click(await screen.findByText('screenshot.png'))
  // The picture reaches the page as a data URL made of its MIME type and the unchanged bytes.
  expect((await screen.findByRole('img')).getAttribute('src')).toBe(`data:image/png;base64,${btoa('\x89PNG')}`)
  await user.click(screen.getByRole('button', { name: 'All documents' }))
  await user.click(await screen.findByText('steps.json'))
  // The JSON was kept on one line and is shown indented by two spaces. `textContent` has no line
  // breaks between the editor's lines, hence the gap after the brace.
  await waitFor(() => expect(document.querySelector('.cm-content')?.textContent).toBe('{  "step": "open"}'))
})

// Nothing is rendered in this test, so the drafts must go without an open panel.
test('unsaved text of files outside goes with its session alone', async () => {
  // Both sources have the same file id and name and differ in the session alone.
  const [gone, left] = ['chat', 'chat2'].map((sessionId) =>
    externalFileSource(sessionId, { fileId: 'f', name: 'a.txt' }),
  )
  for (const source of [gone!, left!])
    await saveFileDraft(source, { content: 'mine', encoding: { name: 'utf-8', bom: false }, digest })
  bridge.play({
    kind: 'session-state',
    sessionId: 'chat',
    payload: { previous: 'idle', state: 'closed', pendingApproval: false, title: '' },
  })
  // Waiting for this removal first gives the next check its meaning: by then the event has been
  // handled, and the other draft is still there.
  await waitFor(async () => expect(await readFileDraft(gone!)).toBeUndefined())
  expect(await readFileDraft(left!)).toBeDefined()
})

test('what may only be read offers no changes, and what is gone leads back to the list', async () => {
  const none = { edit: false, delete: false, moveToProject: false, returnToSession: false, categorize: false }
  // The rights depend on the way in. Opened from the list, Menu is asked for through its session
  // and allows nothing; asked for with a `projectId`, it allows everything.
  bridge.answer({
    'artifacts:compose': ({ artifactId, projectId }) => {
      const owner = { kind: 'project', projectId: 'shop', sessionId: 'chat' } as const
      return { artifact: itemOf(artifactId, { owner, actions: projectId ? actions : none }), html: '<p>Text' }
    },
  })
  const user = show()
  await user.click(await screen.findByText('Menu'))
  await screen.findByText('From here it can only be read.')
  expect(screen.queryByRole('button', { name: 'Change the look' })).toBeNull()
  await user.click(screen.getByRole('button', { name: 'Artifact menu' }))
  const entries = within(await screen.findByRole('menu')).getAllByRole('menuitem')
  // The whole menu is compared, so an entry for a change that is not allowed would fail here.
  expect(entries.map((entry) => entry.textContent)).toEqual([
    'Save the look as a design',
    'All artifacts of the folder…',
  ])
  await user.keyboard('{Escape}')
  // Opens the same artifact with the project as its scope, which brings the other answer and with
  // it the button for the look.
  await user.click(screen.getByRole('button', { name: 'Open it in the project' }))
  await screen.findByRole('button', { name: 'Change the look' })

  bridge.answer({
    'artifacts:compose': () => {
      // The panel goes back to the list on this failure, without a click.
      throw localizedError('No such artifact', 'artifactFailures.noArtifact')
    },
  })
  act(() => bridge.play({ kind: 'artifacts-changed', payload: {} }))
  await screen.findByRole('navigation', { name: 'Artifacts' })
})
