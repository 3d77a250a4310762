/*
 * Sets up examples of the project panel with made-up data for the gallery. The examples differ
 * only in the project id they pass. The answers stand in for the application's calls and choose by
 * that id what to return: a full project, one with a conflicting draft, or a failure. The conflict
 * is placed directly into the section editor's store, because it is state of the page and not part
 * of an answer.
 */
import type { ProjectAttachment, ProjectContribution } from '@loomdesk/ipc/areas/project'
import type { Gallery } from '../../gallery/gallery.ts'
import { AsMember } from '../projects/AsMember.fixture.tsx'
import { planOf, projectOf } from '../projects/projects.fixture.ts'
import { ProjectPanel } from './ProjectPanel.tsx'
import { sectionEditorOf } from './sectionEditor.ts'

/**
 * The block ids matter beyond this object: the second contribution below refers to "risk", which
 * has to exist here for a block to be highlighted.
 */
const shop = projectOf('shop', {
  title: 'A shop for the warehouse',
  phase: 'analysis',
  version: 4,
  document: {
    idea: {
      text: 'People order from the shelf they stand at, with their phone.',
      writtenAt: '2027-01-01T10:00:00.000Z',
    },
    analysis: {
      current: [{ id: 'now', text: 'Orders are written on paper and typed in at night. **One in twenty** gets lost.' }],
      objective: [
        {
          id: 'goal',
          text: 'An order arrives within a minute, also while the network is away:\n\n- at the desk\n- at the gate',
        },
        { id: 'later', text: 'Returns follow in spring.' },
      ],
      risks: [{ id: 'risk', text: 'The old scanners read no long codes.' }],
    },
  },
})

const conflict = projectOf('conflict', { title: 'Edited by two', phase: 'analysis' })
const theirs = [{ id: 'b', text: 'We begin in **May**.' }]
// Runs when the module loads, before the example is rendered, so the section "current" appears in
// editing at once. It does not take the focus, as it was not opened by a press. The list in theirs
// has an entry, so the other version is shown below the error.
sectionEditorOf('conflict', 'current').set({
  base: theirs,
  rows: [{ id: 'a', text: 'We begin in March.' }],
  isSaving: false,
  error: 'Somebody has changed this meanwhile. Look at it again.',
  theirs,
})

/**
 * Fields common to both contributions. They are spread first, so a contribution can override them:
 * the first one sets documentVersion to 2 and the second keeps 4. With pickedUp null, both are
 * also passed to the dialog for closing the analysis.
 */
const note = { projectId: 'shop', documentVersion: 4, createdAt: '2027-01-02T10:00:00.000Z', pickedUp: null }
/**
 * The name serves as id and storageKey too, so the names have to differ from each other. The size
 * is 2.5 × 1024 × 1024 bytes.
 */
const attachments: ProjectAttachment[] = [
  'Offer of the printer.pdf',
  'Photographs of the old shop before its renovation.zip',
].map((name) => ({
  id: name,
  projectId: 'shop',
  name,
  sizeBytes: 2_621_440,
  contentType: 'application/octet-stream',
  storageKey: name,
  uploadedBy: 'Ana Soler',
  createdAt: '2026-10-01T10:00:00.000Z',
}))

/**
 * Only the second has a blockId, so the risk is highlighted from the start, before anyone presses
 * a contribution.
 */
const contributions: ProjectContribution[] = [
  {
    ...note,
    id: 'a',
    authorName: 'Ana',
    authorKind: 'person',
    documentVersion: 2,
    text: 'The gate has no network at all.',
  },
  {
    ...note,
    id: 'b',
    blockId: 'risk',
    authorName: 'Scout',
    authorKind: 'agent',
    model: 'large',
    text: '## Scanners\n\nThree of the eight can be updated.',
  },
]

const show = (projectId: string) => (
  <AsMember>
    <div className="border border-border">
      <ProjectPanel projectId={projectId} onOpenPlan={() => {}} onNewPlan={() => {}} />
    </div>
  </AsMember>
)

/**
 * The id "none" belongs to no project, so that example shows the failure. In the first example the
 * plan "p" adds 3 + 4 + 1 + 0 = 8 tasks to the progress, 3 of them done.
 */
export default {
  title: 'Project document',
  examples: {
    'With contributions': show('shop'),
    'Edited by two': show('conflict'),
    'Out of reach': show('none'),
  },
  answers: {
    'project:get'({ projectId }) {
      const project = [shop, conflict].find(({ id }) => id === projectId)
      if (!project) return { ok: false, error: 'offline' }
      // Either false or an object with the mark. Spreading false adds nothing, so only the
      // conflict is answered as a cached copy.
      const isCopy = project === conflict && { cached: true as const }
      return { ok: true, project, lastSyncedAt: '2026-10-01T10:00:00.000Z', ...isCopy }
    },
    'project:attachments': ({ projectId }) => ({
      ok: true,
      attachments: projectId === 'shop' ? attachments : [],
    }),
    'project:contributions': ({ projectId }) => ({
      ok: true,
      contributions: projectId === 'shop' ? contributions : [],
    }),
    'project:flowboardList': () => ({ ok: true, flowboards: [], damaged: [] }),
    'session:projectPlans': ({ projectId }) => ({
      ok: true,
      plans:
        projectId === 'shop'
          ? [
              planOf('p', {
                title: 'Orders by phone',
                taskCounts: { done: 3, pending: 4, in_progress: 1, blocked: 0 },
              }),
              planOf('q', { title: 'Labels' }),
            ]
          : [],
    }),
  },
} satisfies Gallery
