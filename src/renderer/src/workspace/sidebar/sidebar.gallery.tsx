/*
 * Draws the parts of the sidebar with made-up data, as examples under one title, so that their
 * looks can be checked without real sessions, projects or folders. One list of sessions feeds the
 * single lines, the groups and the closed project, so a change to it shows in three examples. What
 * the rows would do on a click is replaced by functions that do nothing; only the colour picker
 * and the folder dialog keep state of their own. Examples that call hooks are components, and
 * those using the arrangement stand inside the store's provider. The folder dialog gets its
 * listing from the answers at the end.
 */
import { useState } from 'react'
import { Button } from '../../components/ui/index.ts'
import type { Gallery } from '../../gallery/gallery.ts'
import { AppStoreProvider } from '../../components/sessions/index.ts'
import { sessionOf } from '../../components/sessions/sessions.fixture.ts'
import { AuthProvider } from '../../components/account/index.ts'
import { planOf, projectOf } from '../../components/projects/projects.fixture.ts'
import { FolderBrowser } from '../../components/folders/FolderBrowser.tsx'
import { ColorSwatchPicker } from './ColorSwatchPicker.tsx'
import { GroupRow, type GroupActions } from './GroupRow.tsx'
import { FailureRow } from './FailureRow.tsx'
import { PlanLine } from '../../components/projectPlans/PlanLine.tsx'
import { ChecklistLine } from '../../components/checklists/ChecklistLine.tsx'
import { ProjectRow } from './ProjectRow.tsx'
import { SessionRow } from './SessionRow.tsx'
import type { SidebarGroup } from './sidebarRows.ts'
import { useArrangement } from './useArrangement.ts'
import type { ProjectActions } from './useProjectActions.ts'

/**
 * The order matters: the last session is the one drawn as selected, so a new state belongs above
 * it. The long title is there to show how a line copes with too little room.
 */
const sessions = [
  sessionOf('Working', { state: 'running' }),
  sessionOf('Waiting for an answer', { state: 'waiting_approval', pendingApproval: true }),
  sessionOf('Finished and not seen yet', { state: 'completed', pendingReview: true }),
  sessionOf('Failed', { state: 'error' }),
  sessionOf('Interrupted', { state: 'interrupted' }),
  sessionOf('Nothing to do', { state: 'completed' }),
  sessionOf('A title that is much too long for the width of the sidebar, and selected'),
]

/**
 * A component rather than plain markup in the examples, because the arrangement comes from a hook,
 * which needs a component to run in. Each line is a tab stop here, as there is no surrounding list
 * to move the focus between them.
 */
function Sessions() {
  const arrangement = useArrangement()
  return (
    <div className="max-w-66 bg-sunken py-2">
      {sessions.map((example, index) => (
        <SessionRow
          key={example.id}
          session={example}
          isSelected={index === sessions.length - 1}
          isTabStop
          arrangement={arrangement}
          onSelect={() => {}}
          onRename={() => {}}
          onNewSection={() => {}}
        />
      ))}
    </div>
  )
}

const actions: GroupActions = {
  // The one member whose result is used as an answer; it says yes for every group and direction.
  canStep: () => true,
  toggle() {},
  newSession() {},
  newProject() {},
  edit() {},
  setColor() {},
  remove() {},
  step() {},
  move() {},
  take() {},
}

/**
 * The name also serves as key and as the end of the path, so two folders of the same name would
 * clash as React keys in the list below.
 */
const folder = (name: string, diskEmpty = false): SidebarGroup => ({
  kind: 'folder',
  key: name,
  name,
  projects: [],
  sessions,
  folder: { path: `/home/ada/${name}`, name, diskEmpty },
})

/**
 * The place in this list decides what is open: the example opens even indexes, so Release, the
 * missing folder and the last group are open, and the two folders between them are closed. Putting
 * a group in the middle flips all that follow.
 */
const groups: SidebarGroup[] = [
  {
    kind: 'section',
    key: 'x',
    name: 'Release',
    color: '#5fa267',
    projects: [],
    sessions,
    section: { id: 'x', name: '', color: '' },
  },
  { ...folder('website'), color: '#d98247' },
  folder('no-longer-there', true),
  folder('a-folder-with-a-name-that-is-too-long'),
  { kind: 'others', key: 'others', name: '', projects: [], sessions },
]

const nothing = () => {}
const projectActions: ProjectActions = {
  open: nothing,
  toggle: nothing,
  newSession: nothing,
  // Async, unlike its neighbours, so that a caller gets a promise that is already fulfilled and
  // can wait for it.
  rename: async () => {},
  editProperties: nothing,
  setArchived: async () => {},
  remove: nothing,
  create: nothing,
  reread: nothing,
}

/**
 * Puts together by hand the lines that an open project would have, then a closed project below.
 * The lines share one project id but have row keys of their own, 1 to 6.
 */
function Projects() {
  const arrangement = useArrangement()
  const project = projectOf('Spring catalogue')
  const state = { isSelected: false, isTabStop: true }
  // Shared props are spread first in each row, so what is written after them wins: the third plan
  // sets isSelected over the false from here, and the closed project replaces this project with
  // its own.
  const header = { ...state, project, arrangement, onNewSection: nothing, actions: projectActions }
  const actions = { open: nothing, rename: async () => {}, askTitle: async () => {} }
  const row = { ...state, projectId: project.id, actions }
  // The end lies centuries ahead so that the reservation does not run out and change the picture.
  const reservation = { reservedBy: 'ada', reservedUntil: '2999-01-01T00:00:00Z' }
  return (
    <div className="max-w-66 bg-sunken py-2">
      <ProjectRow {...header} sessions={[]} properties={{ color: '#5fa267', icon: 'rocket' }} isOpen />
      <PlanLine {...row} rowKey="1" item={planOf('Not begun')} />
      <PlanLine {...row} rowKey="2" item={planOf('Taken by somebody', reservation)} />
      <PlanLine {...row} rowKey="3" item={planOf('On screen')} isSelected />
      <PlanLine {...row} rowKey="4" item={planOf('Done', { phase: 'terminado' })} />
      <ChecklistLine
        {...row}
        rowKey="5"
        item={{ id: '5', title: 'A checklist with a name that is too long', doneCount: 12, totalCount: 40 }}
      />
      <FailureRow rowKey="6" isTabStop error="server_error" onRetry={nothing} />
      <ProjectRow
        {...header}
        project={projectOf('Closed, with a session that waits')}
        sessions={sessions}
        properties={undefined}
        isOpen={false}
      />
    </div>
  )
}

function Colours() {
  // Starts undefined, which shows the picker before a choice; each pick comes back in as the
  // value.
  const [color, setColor] = useState<string>()
  return <ColorSwatchPicker value={color} onChange={setColor} />
}

function Browser() {
  // The button opens the dialog and the dialog closes itself through the same setter. A chosen
  // folder goes nowhere.
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      <Button variant="secondary" onClick={() => setOpen(true)}>
        Choose a folder
      </Button>
      <FolderBrowser open={isOpen} onOpenChange={setOpen} onSelect={() => {}} />
    </>
  )
}

/**
 * The answer for folders invents a tree without end: each path holds the same three names, so
 * opening music gives /home/ada/music, which again lists documents, music and website. Its parent
 * is the path up to the last slash, here /home/ada, where the parent is null and the way up stops.
 * A request without a path starts there as well.
 */
export default {
  title: 'Sidebar',
  examples: {
    'Sessions in every state': (
      <AppStoreProvider>
        <Sessions />
      </AppStoreProvider>
    ),
    Projects: (
      <AppStoreProvider>
        <AuthProvider>
          <Projects />
        </AuthProvider>
      </AppStoreProvider>
    ),
    'Groups, open and closed': (
      <div className="max-w-66 bg-sunken pb-2">
        {groups.map((group, index) => (
          <GroupRow key={group.key} group={group} isOpen={index % 2 === 0} isTabStop actions={actions} />
        ))}
      </div>
    ),
    Colours: <Colours />,
    'Folder browser': <Browser />,
  },
  answers: {
    'folder:browse': ({ path = '/home/ada' } = {}) => ({
      path,
      parent: path === '/home/ada' ? null : path.slice(0, path.lastIndexOf('/')),
      home: '/home/ada',
      drives: ['/'],
      folders: ['documents', 'music', 'website'].map((name) => ({ name, path: `${path}/${name}` })),
    }),
  },
} satisfies Gallery
