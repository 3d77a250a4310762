/*
 * Registers flowboards with the rest of the page: how calls of the flowboard tools are worded, and
 * how boards appear as items of a project. The tool entries take their texts from i18n keys, and
 * the project item passes listing, renaming and creating on to the project's store of boards.
 */
import { isRecord } from '@loomdesk/engine-shared/browser'
import type { ParseKeys } from 'i18next'
import { Workflow } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'
import { FlowboardLine } from './FlowboardLine.tsx'
import { createFlowboard, flowboardsOf } from './projectFlowboards.ts'

/**
 * Both tool entries look up their covers here. A tool without an entry, such as flowboard_list,
 * gives undefined.
 */
const work: Readonly<Record<string, ParseKeys>> = {
  flowboard_read: 'flowboard.covers.read',
  flowboard_create_node: 'flowboard.covers.add',
  flowboard_update_node: 'flowboard.covers.change',
  flowboard_connect: 'flowboard.covers.connect',
}

contribute('flowboards', {
  tools: {
    flowboardRead: {
      names: /^flowboard_(?:list|read)$/,
      icon: Workflow,
      action: 'flowboard.actionRead',
      question: 'flowboard.questionRead',
      // Its arguments are ids.
      details: () => [],
      done: 'flowboard.read',
      covers: (tool) => work[tool],
    },
    flowboardChange: {
      names: /^flowboard_/,
      icon: Workflow,
      action: 'flowboard.actionChange',
      question: 'flowboard.questionChange',
      details: readLabel,
      done: 'flowboard.changed',
      covers: (tool) => work[tool],
    },
  },
  projectItems: {
    flowboard: {
      label: 'flowboard.name',
      icon: Workflow,
      Panel: lazyPiece(async () => (await import('./FlowboardPanel.tsx')).FlowboardPanel),
      list: {
        order: 2,
        // Line is imported directly because the list needs it, while the Panel above is loaded
        // only on demand.
        of: ({ id }) => flowboardsOf(id),
        Line: FlowboardLine,
        rename: (projectId, id, title) => flowboardsOf(projectId).rename(id, title),
        count: 'flowboard.count',
        create: { label: 'flowboard.create', icon: Workflow, run: createFlowboard },
      },
    },
  },
})

/** What a new or changed box says is all that people make of such a call. Its other fields are ids, places and colours. */
function readLabel({ data }: Readonly<Record<string, unknown>>): string[] | undefined {
  // A call that only moves a box has no label and gives undefined, which is not the empty list
  // that reading gives.
  return isRecord(data) && typeof data.label === 'string' ? [data.label] : undefined
}
