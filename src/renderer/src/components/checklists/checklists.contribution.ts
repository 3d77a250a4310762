/*
 * Registers checklists with the workbench: how the checklist tools are labelled, and how a project
 * lists, opens, renames and creates its checklists. The panel is imported on demand, whereas the
 * list line is part of this module's own imports.
 */
import { SquareCheckBig } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'
import { ChecklistLine } from './ChecklistLine.tsx'
import { checklistsOf, createChecklist, renameChecklist } from './projectChecklists.ts'

// A name such as `checklist_read` fits the patterns of both tools, while `checklist_rename` fits
// only the broader second one.
contribute('checklists', {
  tools: {
    checklistRead: {
      names: /^checklist_(?:list|read)$/,
      icon: SquareCheckBig,
      action: 'checklists.actionRead',
      done: 'checklists.read',
    },
    checklistChange: {
      names: /^checklist_/,
      icon: SquareCheckBig,
      action: 'checklists.actionChange',
      question: 'checklists.questionChange',
      done: 'checklists.changed',
    },
  },
  projectItems: {
    checklist: {
      label: 'project.checklist',
      icon: SquareCheckBig,
      Panel: lazyPiece(async () => (await import('./ChecklistTab.tsx')).ChecklistTab),
      list: {
        order: 1,
        of: ({ id }) => checklistsOf(id),
        Line: ChecklistLine,
        rename: renameChecklist,
        count: 'project.checklistCount',
        create: { label: 'project.newChecklist', icon: SquareCheckBig, run: createChecklist },
      },
    },
  },
})
