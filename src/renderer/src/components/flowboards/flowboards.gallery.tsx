/*
 * Shows the icons and the board panel in the gallery without a main process. The examples differ
 * only in the board id they pass to the panel, and the answers below turn that id into a diagram,
 * an empty board or an error.
 */
import { searchFlowboardIcons } from '@loomdesk/ipc/constants/flowboardIcons'
import type { Gallery } from '../../gallery/gallery.ts'
import { i18n } from '../../i18n/index.ts'
import { AsMember } from '../projects/AsMember.fixture.tsx'
import { FlowboardIcon } from './FlowboardIcon.tsx'
import { FlowboardPanel } from './FlowboardPanel.tsx'
import { TEMPLATES } from './templates.ts'

/**
 * The frame has a fixed height, so that each panel has a definite space to fill.
 */
const show = (id: string) => (
  <AsMember>
    <div className="h-130 border border-border">
      <FlowboardPanel projectId="shop" id={id} />
    </div>
  </AsMember>
)

export default {
  title: 'Flowboards',
  examples: {
    Icons: (
      <div className="flex flex-wrap gap-2">
        {searchFlowboardIcons('cloud').map(({ id }) => (
          <FlowboardIcon key={id} id={id} size={24} />
        ))}
      </div>
    ),
    'A flow chart': show('flowchart'),
    Empty: show('empty'),
    'Deleted elsewhere': show('gone'),
  },
  answers: {
    'project:flowboardGet'({ flowboardId }) {
      // Gives the panel of the deleted board the same failure as a board that is not there.
      if (flowboardId === 'gone') return { ok: false, error: 'not_found' }
      // The id of a template gives that template's diagram; any other id, such as "empty", gives a
      // board without boxes.
      const diagram = TEMPLATES.find(({ id }) => id === flowboardId)?.build(i18n.t) ?? { nodes: [], edges: [] }
      const dates = { createdAt: '2027-01-02T10:00:00.000Z', updatedAt: '2027-01-02T10:00:00.000Z' }
      return {
        ok: true,
        flowboard: { id: flowboardId, projectId: 'shop', title: 'How orders arrive', revision: 1, diagram, ...dates },
      }
    },
    'project:flowboardRevisions': [],
  },
} satisfies Gallery
