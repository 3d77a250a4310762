/*
 * Drives the memory settings through their user interface, with the bridge answered from a few
 * variables that play the backend. Handlers read and replace those variables, so what a test saves
 * comes back with the next listing. A test sets up its case by assigning a variable or by laying
 * further answers over the common ones before it renders. Most cases go through the whole settings
 * page; one renders the section of a single project, and the last calls the file writer without
 * rendering.
 */
import type { MemoryListing, MemoryProposalSummary, ProjectMemoryEntry } from '@loomdesk/ipc/areas/memory'
import { render, screen, waitFor, within } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { beforeEach, expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { sessionOf } from '../sessions/sessions.fixture.ts'
import { SettingsPage } from '../settings/SettingsPage.tsx'
import { ProjectMemorySection } from './AgentMemorySection.tsx'
import { writeMemoryText } from './projectMemory.ts'
import './memory.contribution.ts'

/**
 * The backend's state, filled anew before each test, so that nothing a test saves reaches the next
 * one.
 */
let notes: ProjectMemoryEntry[]
let files: MemoryListing
let proposals: MemoryProposalSummary[]
let config: Record<string, unknown>

beforeEach(() => {
  // Changed just now, which the editor counts as zero days. Files bring their age ready counted,
  // as the entry below does.
  notes = [{ id: 'a', kind: 'convention', text: 'We use tabs.', createdAt: 0, updatedAt: Date.now() }]
  proposals = []
  const entries = [{ fileName: 'ana.md', description: 'Ana leads', ageDays: 3 }]
  files = { enabled: true, entries, indexTruncated: false, customDirectory: false, oversized: [] }
  config = {
    'memory.enabled': true,
    'memory.runtime': { automaticRecall: true, maxMemories: 7, latencyBudgetMs: 5000, preloadRam: false, model: null },
  }
  // The listings are functions so that a reload after a write sees the variable as it is then. A
  // plain value would stay what it was when the answers were set.
  bridge.answer({
    'session:list': [sessionOf('greeter')],
    'config:get': ({ key }: { key: string }) => config[key],
    'config:set': ({ key, value }) => void (config[key] = value),
    'provider:allModelOptions': [],
    'memory:proposals': () => proposals,
    'memory:acceptProposal': ({ confirmSensitive }) => {
      // The part between the brackets reaches the renderer as the code of a refusal, by which a
      // component tells this failure from others. The sentence in front of it is not compared.
      if (!confirmSensitive) throw new Error('Sensible ⟦i18n:memoryRefusal.explicit-confirmation-required⟧')
      proposals = []
    },
    'teamMemory:overview': null,
    'projectMemory:list': () => notes,
    'projectMemory:create': async ({ kind, text }) => {
      // Without a code in brackets, the message itself is what the person gets to read.
      if (text.includes('sk-')) throw new Error('This looks like a secret.')
      const note = { id: 'b', kind, text, createdAt: 0, updatedAt: 0 }
      // The note is stored before the wait. A second call that got through during the wait would
      // therefore leave two notes, which the double click below would reveal.
      notes = [...notes, note]
      // Long enough for a second click.
      await new Promise((resolve) => setTimeout(resolve, 20))
      return note
    },
    'projectMemory:update': ({ id, text }) => {
      notes = notes.map((note) => (note.id === id ? { ...note, text } : note))
    },
    'projectMemory:clear': () => void (notes = []),
    'memory:list': () => files,
    'memory:read': () => ({ description: files.entries[0]?.description, text: 'Ana.' }),
    'memory:write': ({ fileName, description }) => {
      // Replacing the whole listing is enough, since the tests that write through this answer have
      // one entry.
      files = { ...files, entries: [{ fileName, description, ageDays: 0 }] }
    },
    'memory:status': { loaded: false, files: 0, bytes: 0, lastRecallMs: null, injected: 0 },
  })
})

/**
 * Waits for the first note, so that the lists are loaded before a test acts. A test that starts
 * here has to leave "We use tabs." among the notes.
 */
async function show() {
  render(
    <AppStoreProvider>
      <SettingsPage section="memory" />
    </AppStoreProvider>,
  )
  await screen.findByText('We use tabs.')
  return userEvent.setup()
}

test('a note is changed where it stands, and what is refused or left behind stays in its field', async () => {
  const user = await show()
  await user.click(screen.getByRole('button', { name: /We use tabs/ }))
  const field = screen.getByRole('textbox', { name: 'Note' })
  expect(document.activeElement).toBe(field)
  await user.clear(field)
  // Escape closes the editor without saving. The row still bears the old text, but opening it
  // again must bring back what was typed.
  await user.type(field, 'We use spaces.{Escape}')
  await user.click(screen.getByRole('button', { name: /We use tabs/ }))
  await user.type(screen.getByDisplayValue('We use spaces.'), '{Control>}{Enter}')
  const changed = await screen.findByRole('button', { name: /We use spaces/ })
  // The editor gives way to a row again, and focus has to land on that row's button rather than
  // get lost with the field.
  await waitFor(() => expect(document.activeElement).toBe(changed))

  await user.click(screen.getByRole('button', { name: 'Add a note' }))
  await user.type(screen.getByRole('textbox', { name: 'Note' }), 'Key sk-1')
  await user.click(screen.getByRole('button', { name: 'Save' }))
  await screen.findByText('This looks like a secret.')
  const refused = screen.getByDisplayValue('Key sk-1')
  await user.clear(refused)
  await user.type(refused, 'No keys.')
  // The answer takes 20 ms, so the second click falls into the running save. Exactly one row may
  // come of it.
  await user.dblClick(screen.getByRole('button', { name: 'Save' }))
  expect(await screen.findAllByRole('button', { name: /No keys/ })).toHaveLength(1)
})

test('what an agent has saved shows its sentence, and the text behind it when the person wants to change it', async () => {
  const user = await show()
  await user.click(screen.getByRole('button', { name: /Ana leads/ }))
  const sentence = await screen.findByDisplayValue('Ana leads')
  expect(screen.getByDisplayValue('Ana.')).toBeTruthy()
  await user.type(sentence, ' the shop')
  await user.click(screen.getByRole('button', { name: 'Save' }))
  await screen.findByRole('button', { name: /Ana leads the shop/ })
})

test('notes that an agent has written into the list of memories can be read and emptied', async () => {
  // The index is the only file here. It has to count as something saved, or the hint that there is
  // nothing yet would stand above it.
  files = { ...files, entries: [], indexFileName: 'MEMORY.md', indexTruncated: true }
  const writes: object[] = []
  bridge.answer({
    'memory:read': { text: 'We use tabs in Go.' },
    'memory:write': ({ fileName, text }) => void writes.push({ fileName, text }),
  })
  const user = await show()
  expect(screen.queryByText(/^Nothing yet. In a conversation/)).toBeNull()
  await user.click(screen.getByRole('button', { name: 'The list with which every session begins' }))
  await user.clear(await screen.findByDisplayValue('We use tabs in Go.'))
  // The index offers no deletion, so emptying it means saving an empty text, which must reach the
  // backend as such and not be held back as missing.
  expect(screen.queryByRole('button', { name: 'Delete' })).toBeNull()
  await user.click(screen.getByRole('button', { name: 'Save' }))
  await waitFor(() => expect(writes).toEqual([{ fileName: 'MEMORY.md', text: '' }]))
})

test('what an agent has written meanwhile is shown before the text of the person takes its place', async () => {
  // What the file says at the moment. Assigning it while the editor is open plays an agent that
  // writes in between.
  let text = 'Ana.'
  const writes: object[] = []
  bridge.answer({
    'memory:read': () => ({ description: 'Ana leads', text }),
    'memory:write': (input) => {
      // Recorded before the check, so refused attempts are in the list, too, and the last one is
      // the write that went through.
      writes.push(input)
      // The write passes only if the text that the person was shown is still the one in the file.
      if (input.seen?.text !== text) throw new Error('Changed ⟦i18n:memoryRefusal.changed⟧')
    },
  })
  const user = await show()
  await user.click(screen.getByRole('button', { name: /Ana leads/ }))
  await user.type(await screen.findByDisplayValue('Ana.'), ' Ben.')
  text = 'Ana. She is on leave.'
  await user.click(screen.getByRole('button', { name: 'Save' }))
  await screen.findByText(/She is on leave/)
  expect(screen.getByDisplayValue('Ana. Ben.')).toBeTruthy()
  // The first save was refused and fetched the newer text. This one names that text as seen, so it
  // passes and the person's text replaces it.
  await user.click(screen.getByRole('button', { name: 'Save' }))
  await waitFor(() => expect(screen.queryByDisplayValue('Ana. Ben.')).toBeNull())
  expect(writes.at(-1)).toMatchObject({ text: 'Ana. Ben.', seen: { text } })
})

test('a model that looks for memories and has gone is still named', async () => {
  const model = { providerId: 'gone', modelId: 'small' }
  // The list of models is answered empty, so the chosen one cannot be found there and has to be
  // shown from the setting alone.
  config['memory.runtime'] = { ...(config['memory.runtime'] as object), model }
  await show()
  const field = await screen.findByRole('combobox', { name: 'Model that looks for them' })
  await waitFor(() => expect(within(field).getByRole('option', { selected: true }).textContent).toMatch(/no longer/))
})

test('what an agent proposes is kept after a yes, and what looks like a secret after a second one', async () => {
  // The answer above does not look at this text: it refuses whatever comes without the
  // confirmation. The first yes goes without it, the second one with it.
  proposals = [{ id: 'p', scope: 'individual', description: 'Staging', text: 'The password: x', createdAt: Date.now() }]
  const user = await show()
  await user.click(screen.getByRole('button', { name: /Staging/ }))
  await user.click(screen.getByRole('button', { name: 'Remember' }))
  await screen.findByText(/looks like a secret/)
  await user.click(screen.getByRole('button', { name: 'Remember' }))
  await waitFor(() => expect(screen.queryByText('Agents would like to remember')).toBeNull())
})

test('all notes go only after a question that counts them', async () => {
  const user = await show()
  await user.click(screen.getByRole('button', { name: 'Delete all notes' }))
  await screen.findByText(/^One note will be gone/)
  // The button that opened the question has the same name. The one in the dialog comes later in
  // the document, hence the last.
  await user.click(screen.getAllByRole('button', { name: 'Delete all notes' }).at(-1)!)
  await waitFor(() => expect(screen.queryByText('We use tabs.')).toBeNull())
})

test('a wait that is too short or too long is explained, and the old one holds', async () => {
  const user = await show()
  const field = await screen.findByRole('spinbutton', { name: 'Longest wait, in seconds' })
  expect(screen.getByRole('combobox', { name: 'At most, for one message' })).toHaveProperty('value', '7')
  await user.clear(field)
  await user.type(field, '0')
  await user.tab()
  await screen.findByText('Enter between 0.5 and 30 seconds.')
  // The refused 0 gives way to the stored value: 5000 ms, shown as 5 seconds. In the same way 2.5
  // is stored as 2500 below.
  expect((field as HTMLInputElement).value).toBe('5')
  await user.clear(field)
  await user.type(field, '2.5')
  await user.tab()
  await waitFor(() => expect(config['memory.runtime']).toMatchObject({ latencyBudgetMs: 2500 }))
})

test('a project shows what its own agents know, and not those of the conversation that is open', async () => {
  // Opens the greeter's session, so that a section that wrongly followed the open session would
  // show "Note of greeter".
  location.hash = 'session=greeter'
  bridge.answer({
    'session:list': [sessionOf('greeter'), sessionOf('baker', { projectId: 'bakery', projectPath: '/bakery' })],
    'projectMemory:list': (place) =>
      notes.map((note) => ({ ...note, text: `Note of ${'sessionId' in place ? place.sessionId : place.projectPath}` })),
  })
  // The same tree is rendered again for each project, which also checks that the editor starts
  // afresh when the place changes. The bakery is reached through its session, the new project
  // through its path, and the last has neither.
  const { rerender } = render(<ProjectMemorySection project={{ id: 'bakery', repoPath: '/bakery' }} />, {
    wrapper: AppStoreProvider,
  })
  await screen.findByText('Note of baker')
  rerender(<ProjectMemorySection project={{ id: 'new', repoPath: '/new' }} />)
  await screen.findByText('Note of /new')
  rerender(<ProjectMemorySection project={{ id: 'away', repoPath: null }} />)
  await screen.findByText(/^Start a session in this project/)
  expect(screen.queryByText(/^Note of/)).toBeNull()
})

test('the file that people keep holds notes, index and memories', async () => {
  // The listing holds no texts, so each file is read by its name. The expected text fixes the
  // order: notes, index, then the other files.
  bridge.answer({ 'memory:read': ({ fileName }) => ({ text: `What ${fileName} says.` }) })
  const text = await writeMemoryText(
    { sessionId: 's' },
    { proposals, notes, files: { ...files, indexFileName: 'MEMORY.md' } },
  )
  expect(text).toBe(
    '- convention: We use tabs.\n\n## MEMORY.md\n\nWhat MEMORY.md says.\n\n## ana.md\n\nWhat ana.md says.\n',
  )
})
