/*
 * Shows the checklist panel in its typical states, fed by pretend services instead of a real one.
 * The id given to the panel selects the list that `checklist:get` returns. The conflict is not
 * played through but written straight into the editor's store.
 */
import type { Gallery } from '../../gallery/gallery.ts'
import { AsMember } from '../projects/AsMember.fixture.tsx'
import { checklistOf } from './checklist.ts'
import { ChecklistPanel } from './ChecklistPanel.tsx'
import { PretendChecklist, taskOf } from './checklists.fixture.ts'
import { editorOf } from './taskEditor.ts'

/**
 * The keys are the ids that the panels ask for; the `id` inside each pretend checklist is 'list'
 * throughout.
 */
const lists: Record<string, PretendChecklist> = {
  moving: new PretendChecklist(
    [
      taskOf('Tell the bank the new address', { dueDate: '2027-02-03' }),
      taskOf('Cancel the contract for the old flat', { status: 'done' }),
      taskOf('Measure the doors', { categoryId: 'Furniture', status: 'in_progress' }),
      taskOf('Sell the sofa that does not fit through the narrow staircase of the new house', {
        categoryId: 'Furniture',
        status: 'blocked',
        dueDate: '2027-01-20',
      }),
      taskOf('Choose a table', { categoryId: 'Furniture', status: 'review' }),
      taskOf('Paint the kitchen', { categoryId: 'Furniture', status: 'discarded' }),
    ],
    ['Furniture', 'Paperwork'],
  ),
  empty: new PretendChecklist([]),
  conflict: new PretendChecklist([
    taskOf('Book the van', { detail: 'At least 20 m³, for Saturday.', version: 2 }),
    taskOf('Pack the books'),
  ]),
}

/**
 * Same title, and so the same id, as the first task of the `conflict` list, with the same version.
 */
const conflict = taskOf('Book the van', { detail: 'At least 20 m³, for Saturday.', version: 2 })
// Runs when the module loads, before a panel is drawn. The two ids have to be the ones that `show`
// passes, so that the panel finds this editor. The draft says 15 m³ and `theirs` 20 m³, so the
// details field shows both.
editorOf(checklistOf('project', 'conflict')).set({
  base: conflict,
  draft: { ...conflict, detail: 'At least 15 m³.' },
  isSaving: false,
  error: 'Somebody has changed this task meanwhile.',
  theirs: { detail: conflict.detail },
})

const show = (checklistId: string) => (
  <div className="max-w-140 border border-border">
    <ChecklistPanel projectId="project" checklistId={checklistId} onDeleted={() => {}} />
  </div>
)
const change = (checklistId: string) => <AsMember>{show(checklistId)}</AsMember>

/**
 * 'none' has no entry in `lists`, so its panel gets the answer 'offline'. The later
 * `checklist:get` replaces the one spread in from `moving`, while changes still go to `moving`.
 */
export default {
  title: 'Checklists',
  examples: {
    'With groups': change('moving'),
    Empty: change('empty'),
    'Changed by somebody else': change('conflict'),
    'For a guest': show('moving'),
    'Out of reach': show('none'),
  },
  answers: {
    // The first one can be tried.
    ...lists.moving!.answers,
    'checklist:get': ({ checklistId }) =>
      lists[checklistId] ? { ok: true, checklist: lists[checklistId].checklist } : { ok: false, error: 'offline' },
  },
} satisfies Gallery
