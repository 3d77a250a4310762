/*
 * Exercises the whole project panel through what a person sees and does: editing sections,
 * contributing, closing the analysis, opening plans, managing files. Most tests start with `open`,
 * which renders the panel against a small service held in memory and returns that service's state
 * with the tools to drive it. A click travels from the panel through the bridge to a handler,
 * which changes `state` and answers, and the test then checks both the screen and what
 * `state.sent` recorded. Tests play the part of other people by changing `state` behind the
 * panel's back.
 */
import type {
  DocumentBlock,
  Project,
  ProjectAttachment,
  ProjectContribution,
  ProjectFailure,
} from '@loomdesk/ipc/areas/project'
import { act, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, test, vi } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { type Workbench, WorkbenchContext } from '../../contributions/index.ts'
import { AuthProvider } from '../account/index.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { planCache } from '../plans/planCache.ts'
import { planOf as openedPlanOf, taskOf } from '../plans/plans.fixture.ts'
import { AsMember } from '../projects/AsMember.fixture.tsx'
import { planOf, projectOf } from '../projects/projects.fixture.ts'
import { ProjectPanel } from './ProjectPanel.tsx'

/**
 * Unsaved text is kept for each project id in stores that outlive a render, and in storage. A new
 * number for every `open` keeps the drafts of one test out of the next.
 */
let opened = 0

/** A project in a service that refuses changes of older versions. */
function open(fields: Partial<Project> = {}, contributions: ProjectContribution[] = []) {
  // The handlers below read this object anew on each call, so a test changes what the service
  // holds or answers by assigning to a field after the panel is rendered.
  const state = {
    project: projectOf(`document ${++opened}`, { title: 'Shop', ...fields }),
    contributions,
    attachments: [] as ProjectAttachment[],
    /** Its answer to every change, while it is set. */
    failure: undefined as ProjectFailure | undefined,
    sent: [] as object[],
  }
  // The request is recorded before `failure` is looked at, so a refused attempt also counts in
  // `sent`. `work` runs only on success, which leaves the project, contributions and files
  // untouched by a failed change.
  const change = <Success extends object>(sent: object, work: () => Success) => {
    state.sent.push(sent)
    return state.failure ? { ok: false as const, error: state.failure } : { ok: true as const, ...work() }
  }
  // Each write raises the version by one, and that is what makes a later update from an older
  // version fail. Two writes from version 1 give 3, so an update that still names 1 is a conflict.
  const write = (changes: Partial<Project>) => ({
    project: (state.project = { ...state.project, ...changes, version: state.project.version + 1 }),
  })
  // An update with an outdated version is turned away before it reaches `change`: it is not
  // recorded in `sent`, and it answers `conflict` even while `failure` is set. The tests rely on
  // this when they expect `sent` to stay empty after a conflict.
  bridge.answer({
    'auth:status': { signedIn: true, user: null, expiresAt: null, lastVerifiedAt: null, unverified: false },
    'project:get': () => ({ ok: true, project: state.project, lastSyncedAt: '' }),
    'project:update': ({ version, document }) =>
      version === state.project.version
        ? change({ version, document }, () => write({ document }))
        : { ok: false, error: 'conflict' },
    'project:close': ({ picked }) => change({ picked }, () => write({ analysisClosedAt: '2027-01-03T10:00:00.000Z' })),
    'project:contributions': () => ({ ok: true, contributions: state.contributions }),
    'project:contribute': ({ projectId: _projectId, ...input }) =>
      change(input, () => {
        state.contributions = [...state.contributions, contributionOf(input.text)]
        return { contributions: state.contributions }
      }),
    'project:attachments': () => ({ ok: true, attachments: state.attachments }),
    'project:detach': ({ attachmentId }) =>
      change({ attachmentId }, () => {
        state.attachments = state.attachments.filter(({ id }) => id !== attachmentId)
        return { attachments: state.attachments }
      }),
    'session:list': [],
    'session:projectPlans': { ok: true, plans: [planOf('p', { title: 'First plan' })] },
  })
  const plans: string[] = []
  const panel = (
    <AuthProvider>
      <AppStoreProvider>
        <AsMember>
          <WorkbenchContext value={{} as Workbench}>
            <ProjectPanel projectId={state.project.id} onOpenPlan={(id) => plans.push(id)} onNewPlan={() => {}} />
          </WorkbenchContext>
        </AsMember>
      </AppStoreProvider>
    </AuthProvider>
  )
  /** As another window does. */
  const writeElsewhere = (analysis: Project['document']['analysis']) =>
    write({ document: { ...state.project.document, analysis: { ...state.project.document.analysis, ...analysis } } })
  // `panel` is handed out beside the result of its rendering, so that a test can unmount it and
  // render the same project again.
  return { state, plans, panel, writeElsewhere, user: userEvent.setup(), ...render(panel) }
}

/**
 * The text doubles as the id, so the texts within one test must differ. This also lets a test name
 * a contribution by its words, as in `picked: ['Heard']`.
 */
function contributionOf(text: string, fields: Partial<ProjectContribution> = {}): ProjectContribution {
  return {
    id: text,
    projectId: 'p',
    authorName: 'Ana',
    authorKind: 'person',
    documentVersion: 1,
    text,
    createdAt: '2027-01-02T10:00:00.000Z',
    pickedUp: null,
    ...fields,
  }
}

const block = (text: string): DocumentBlock => ({ id: text, text })
/**
 * Waits for the region to appear, then limits every query to it. Several sections can show a
 * button or a text of the same name, and an unlimited query would fail on the second match.
 */
const section = async (name: string) => within(await screen.findByRole('region', { name }))
const edit = async (name: string) => screen.findByRole('button', { name: `Edit “${name}”` })

test('a section is edited where it stands, without its blank paragraphs, and the others stay as they were', async () => {
  const document = {
    idea: { text: 'Sell', writtenAt: '' },
    analysis: { risks: [block('Rain')], cost: [block('Much')] },
  }
  const { state, user } = open({ document })
  await user.click(await edit('Risks'))
  const risks = await section('Risks')
  await user.type(risks.getByRole('textbox'), ' and snow')
  await user.click(risks.getByRole('button', { name: 'Add a paragraph' }))
  await user.click(risks.getByRole('button', { name: 'Save' }))
  await risks.findByText('Rain and snow')
  // The added paragraph was left empty, so saving drops it and only the block `Rain` is sent, with
  // its id kept. The idea and the costs must come back exactly as they were, because an update
  // carries the whole document.
  expect(state.sent).toEqual([
    {
      version: 1,
      document: { ...document, analysis: { cost: [block('Much')], risks: [{ id: 'Rain', text: 'Rain and snow' }] } },
    },
  ])
})

test('the idea is written where it stands, unless somebody else has done it meanwhile', async () => {
  const { state, user } = open()
  const { document } = state.project
  await user.click(await edit('Idea'))
  const idea = await section('Idea')
  await user.type(idea.getByRole('textbox', { name: 'Idea' }), 'Sell')
  // Assigned directly, without an event, so the panel still believes in version 1. Its save is
  // refused, it reads version 2, finds `Lend` where the draft began with nothing, and shows that
  // instead of replacing it.
  state.project = {
    ...state.project,
    version: 2,
    document: { ...document, idea: { ...document.idea, text: 'Lend' } },
  }
  await user.click(idea.getByRole('button', { name: 'Save' }))
  await idea.findByText('Lend')
  expect(state.sent).toEqual([])

  // The first attempt made `Lend` the new base of the draft. Nothing has changed since, so the
  // same click now goes through and replaces it.
  await user.click(idea.getByRole('button', { name: 'Save' }))
  await waitFor(() => expect(idea.queryByRole('textbox')).toBeNull())
  idea.getByText('Sell')
  expect(state.project.document).toEqual({ ...document, idea: { text: 'Sell', writtenAt: expect.any(String) } })
  expect(state.project.document.idea.writtenAt).not.toBe(document.idea.writtenAt)
})

test('when two edit one section, the second reads both texts and can save', async () => {
  const { state, user, writeElsewhere } = open({ document: { ...projectOf('').document, analysis: {} } })
  await user.click(await edit('Risks'))
  const risks = await section('Risks')
  await user.type(risks.getByRole('textbox'), 'Snow')
  // A change of another section is no conflict.
  writeElsewhere({ cost: [block('Much')] })
  // The service is now at version 3 while the editor started from 1. After the refusal the editor
  // compares only its own section, so it is this write that stops the save, not the one to the
  // costs.
  writeElsewhere({ risks: [block('Rain')] })
  await user.click(risks.getByRole('button', { name: 'Save' }))
  await risks.findByText('Somebody has changed this meanwhile. Look at it again.')
  risks.getByText('Rain')
  expect(risks.getByRole<HTMLTextAreaElement>('textbox').value).toBe('Snow')

  await user.click(risks.getByRole('button', { name: 'Save' }))
  await waitFor(() => expect(risks.queryByRole('textbox')).toBeNull())
  // The costs written elsewhere survive, since the second save puts the section into the document
  // that was read again after the conflict, not into the one the person began with.
  expect(state.project.document.analysis).toEqual({
    cost: [block('Much')],
    risks: [{ id: expect.any(String), text: 'Snow' }],
  })
})

test('a change elsewhere in the document does not get in the way, and half a sentence outlives the panel', async () => {
  const { state, user, panel, unmount, writeElsewhere } = open()
  await user.click(await edit('Risks'))
  await user.type((await section('Risks')).getByRole('textbox'), 'Sno')
  // The draft lives in a store outside the panel, so unmounting does not lose `Sno`. The letter
  // typed after the second render completes it to `Snow`.
  unmount()
  writeElsewhere({ cost: [block('Much')] })
  render(panel)
  const risks = await section('Risks')
  await user.type(risks.getByRole('textbox'), 'w')
  // A failure other than a conflict is not tried again by itself: the editor stays open with the
  // message and the text, and the next click on Save sends it.
  state.failure = 'offline'
  await user.click(risks.getByRole('button', { name: 'Save' }))
  await risks.findByText('The account service cannot be reached.')
  state.failure = undefined
  await user.click(risks.getByRole('button', { name: 'Save' }))
  await waitFor(() => expect(risks.queryByRole('textbox')).toBeNull())
  expect(state.project.document.analysis).toMatchObject({ cost: [block('Much')], risks: [{ text: 'Snow' }] })
})

test('a contribution stays in its field, and the others in sight, until the service has it', async () => {
  const { state, user } = open({}, [contributionOf('Earlier')])
  await screen.findByText('Earlier')
  const field = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Write a contribution…' })
  state.failure = 'offline'
  await user.type(field, ' One{Shift>}{Enter}{/Shift}two ')
  // Shift and Enter only break the line. Enter alone sends, so nothing may have reached the
  // service up to here.
  expect(state.sent).toEqual([])
  await user.keyboard('{Enter}')
  await screen.findByText('The account service cannot be reached.')
  // The field keeps the text exactly as typed, outer spaces included, because the attempt failed.
  // Only what is sent gets trimmed, as the last request below shows.
  expect(field.value).toBe(' One\ntwo ')
  screen.getByText('Earlier')

  state.failure = undefined
  await user.click(screen.getByRole('button', { name: 'Contribute' }))
  await waitFor(() => expect(field.value).toBe(''))
  // The last entry is the one to look at: the failed attempt was recorded as well.
  expect(state.sent.at(-1)).toEqual({ text: 'One\ntwo' })
  await screen.findByRole('button', { name: /One/ })
})

test('a contribution says who wrote it on which version, and marks what it is about', async () => {
  const ofAgent = { authorKind: 'agent', authorName: 'Scout' } as const
  const { user, container } = open(
    { version: 3, document: { ...projectOf('').document, analysis: { risks: [block('Rain'), block('Snow')] } } },
    [
      contributionOf('Old', { ...ofAgent, blockId: 'Rain' }),
      contributionOf('New', { ...ofAgent, model: 'large', documentVersion: 3, blockId: 'Snow' }),
    ],
  )
  const rows = await screen.findAllByRole('button', { name: /Scout/ })
  // The service lists `Old` first, yet `New` is expected on top. A known model stands in place of
  // the word `agent`, and version 1 is marked as older because the document is at 3.
  expect(rows.map(({ textContent }) => textContent)).toEqual([
    'Scout · large · Jan 2, 2027New',
    'Scout · agent · Jan 2, 2027 (on an older version)Old',
  ])
  // The mark can be recognised only by its class. The slash in the class name has to be escaped in
  // a selector, and the backslash once more in the string.
  const marked = () => container.querySelector('[data-block].bg-accent\\/10')?.textContent
  // Before any click the block of the topmost contribution is marked. Choosing another row moves
  // the mark.
  expect(marked()).toBe('Snow')
  await user.click(rows[1]!)
  expect(marked()).toBe('Rain')
})

test('the menu leads to each section, from where the keyboard goes on', async () => {
  const { user } = open()
  await user.click(await screen.findByRole('button', { name: 'Project menu' }))
  await user.click(await screen.findByRole('menuitem', { name: 'Risks' }))
  await waitFor(() => expect(document.activeElement).toBe(screen.getByRole('region', { name: 'Risks' })))
})

test('closing the analysis says which contributions the document has taken up', async () => {
  const { state, user } = open({}, [
    contributionOf('Heard'),
    contributionOf('Later'),
    contributionOf('Old', { pickedUp: '' }),
  ])
  await screen.findByText('Later')
  await user.click(screen.getByRole('button', { name: 'Project menu' }))
  await user.click(await screen.findByRole('menuitem', { name: 'Close the analysis…' }))
  const dialog = within(await screen.findByRole('dialog'))
  // Three contributions exist, but `Old` already has a `pickedUp` that is not null, so only the
  // other two can be chosen.
  expect(dialog.getAllByRole('checkbox')).toHaveLength(2)
  await user.click(dialog.getByRole('checkbox', { name: 'Ana: Heard' }))
  await user.click(dialog.getByRole('button', { name: 'Close the analysis' }))
  await screen.findByText(/Analysis closed on/)
  expect(state.sent).toEqual([{ picked: ['Heard'] }])
})

test('the progress of a project is that of all its plans, in this window as soon as an agent has done a task', async () => {
  const taskCounts = { done: 1, pending: 2, in_progress: 1, blocked: 1 }
  open()
  bridge.answer({
    'session:projectPlans': {
      ok: true,
      plans: [planOf('a', { taskCounts }), planOf('b', { taskCounts }), planOf('c')],
    },
  })
  // Plans `a` and `b` have 1 + 2 + 1 + 1 = 5 tasks each with one done, which makes 2 of 10. Plan
  // `c` adds nothing to the sum.
  await screen.findByText('2 of 10 tasks completed')
  screen.getByText('4 pending · 2 running · 2 blocked')
  // The service goes on answering with the old counts, so the new numbers can only come from the
  // cache. Plan `b` now counts one task, done: 1 + 1 of 5 + 1 gives 2 of 6.
  act(() => planCache.apply(openedPlanOf('b', 1, [taskOf('x', { status: 'done' })]), 'b'))
  expect(await screen.findByText('2 of 6 tasks completed')).toBeTruthy()
})

test('another project is never shown in the place of the one that is asked for', async () => {
  const { rerender, plans, user } = open()
  await user.click(await screen.findByRole('button', { name: 'Not begun First plan' }))
  expect(plans).toEqual(['p'])
  bridge.answer({ 'project:get': { ok: false, error: 'not_found' } })
  rerender(<ProjectPanel projectId="gone" onOpenPlan={() => {}} onNewPlan={() => {}} />)
  // Checked without waiting, right after the new id is rendered and before the answer is awaited,
  // so that even a brief glimpse of the former project fails the test.
  expect(screen.queryByText('Shop')).toBeNull()
  await screen.findByText('This is no longer there.')
})

/**
 * `findByRole` fails on more than one match, so this fits only plans with a single task.
 */
const readTask = async (plan: string) => (await (await section(plan)).findByRole('listitem')).textContent

test('all plans of a project show their tasks, one below the other', async () => {
  const { user } = open()
  // The ids serve as session ids when the tasks are fetched, and each answer names the id it was
  // asked for. Tasks shown under the wrong plan would therefore be noticed.
  bridge.answer({
    'session:projectPlans': { ok: true, plans: [planOf('till', { title: 'Till' }), planOf('door', { title: 'Door' })] },
    'session:planGet': ({ sessionId }) => openedPlanOf(sessionId, 0, [taskOf(`Open the ${sessionId}`)]),
    'profile:list': { profiles: [], errors: [] },
  })
  await user.click(await screen.findByRole('radio', { name: 'Plans' }))
  expect([await readTask('Till'), await readTask('Door')]).toEqual(['Open the till', 'Open the door'])
})

test('the files of a project are listed, and taken off the list until the analysis is closed', async () => {
  const { state, user } = open()
  const createdAt = '2027-01-02T10:00:00.000Z'
  const file = { projectId: 'p', contentType: 'text/plain', sizeBytes: 2621440, uploadedBy: 'Ana', createdAt }
  state.attachments = ['offer.txt', 'old.txt'].map((name) => ({ ...file, id: name, name, storageKey: name }))
  const files = await section('Files')
  // The files were put into `state` after the panel was rendered. The event tells the panel to
  // read them again.
  act(() => bridge.play({ kind: 'project-updated', payload: { projectId: state.project.id } }))
  // 2621440 bytes are 2.5 times 1024 × 1024, hence 2.5 MB.
  await files.findByRole('button', { name: 'offer.txt 2.5 MB · added Jan 2, 2027 by Ana' })
  await user.click(files.getByRole('button', { name: 'Take “old.txt” off the list' }))
  await waitFor(() => expect(files.queryByText('old.txt')).toBeNull())
  files.getByText('offer.txt')

  // The removed file is still among the documents.
  bridge.answer({
    'documents:list': [{ name: 'old.txt', path: 'old.txt', kind: 'file', mime: '', bytes: 1, modifiedAt: createdAt }],
    'documents:import': ({ path }) => ({ path, bytes: 1, digest: '' }),
    'project:attach': ({ name, storageKey }) => {
      state.attachments = [...state.attachments, { ...file, id: 'new', name, storageKey }]
      return { ok: true, attachments: state.attachments }
    },
  })
  // A `File` made in a test has no place on a disk, so the path that the app would look up is
  // given here, for one drop only.
  vi.spyOn(window.loomDesk!, 'getDroppedFilePath').mockResolvedValueOnce('/old.txt')
  fireEvent.drop(screen.getByRole('region', { name: 'Files' }), {
    dataTransfer: { files: [new File(['a'], 'old.txt')] },
  })
  await files.findByText('old.txt')
  // Taking a file off the list leaves the stored document in place, so its name is still in use.
  // The new copy is stored under a numbered name while the list goes on showing `old.txt`.
  expect(state.attachments.at(-1)).toMatchObject({ storageKey: 'old (2).txt' })
  act(() => {
    state.project = { ...state.project, analysisClosedAt: '2027-01-03T10:00:00.000Z' }
    bridge.play({ kind: 'project-updated', payload: { projectId: state.project.id } })
  })
  await waitFor(() => expect(files.queryByRole('button', { name: /off the list/ })).toBeNull())
})
