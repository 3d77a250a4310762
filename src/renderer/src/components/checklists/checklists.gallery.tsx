import type { ReactNode } from 'react'
import type { Gallery } from '../../gallery/gallery.ts'
import { checklistOf } from './checklist.ts'
import { ChecklistPanel } from './ChecklistPanel.tsx'
import { PretendChecklist, taskOf } from './checklists.fixture.ts'
import { editorOf } from './taskEditor.ts'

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

const conflict = taskOf('Book the van', { detail: 'At least 20 m³, for Saturday.', version: 2 })
editorOf(checklistOf('project', 'conflict')).set({
  base: conflict,
  draft: { ...conflict, detail: 'At least 15 m³.' },
  isSaving: false,
  error: 'Somebody has changed this task meanwhile.',
  theirs: { detail: conflict.detail },
})

const framed = (panel: ReactNode) => <div className="max-w-140 border border-border">{panel}</div>
const show = (checklistId: string) =>
  framed(<ChecklistPanel projectId="project" checklistId={checklistId} onDeleted={() => {}} />)

export default {
  title: 'Checklists',
  examples: {
    'With groups': show('moving'),
    Empty: show('empty'),
    'Changed by somebody else': show('conflict'),
    'Out of reach': show('none'),
  },
  answers: {
    'checklist:get': ({ checklistId }) =>
      lists[checklistId] ? { ok: true, checklist: lists[checklistId].checklist } : { ok: false, error: 'offline' },
  },
} satisfies Gallery
