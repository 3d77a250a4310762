/*
 * Tells the workbench how to present the workspace_notebook tool: its icon, its texts, the
 * question to ask and the path it works on.
 */
import { isRecord } from '@loomdesk/engine-shared/browser'
import type { ParseKeys } from 'i18next'
import { NotebookPen } from 'lucide-react'
import { contribute } from '../../contributions/index.ts'

const questions: Readonly<Record<string, ParseKeys>> = {
  read: 'notebooks.questionRead',
  update_cell: 'notebooks.questionChange',
  append_cell: 'notebooks.questionAdd',
}

contribute('notebooks', {
  tools: {
    notebook: {
      names: /^workspace_notebook$/,
      icon: NotebookPen,
      action: 'notebooks.action',
      // An input that is no record, or an operation missing from the table, finds no entry and
      // gives undefined.
      question: (_, input) => questions[isRecord(input) ? String(input.operation) : ''],
      target: (input) => (isRecord(input) && typeof input.path === 'string' ? input.path : undefined),
      done: 'notebooks.done',
    },
  },
})
