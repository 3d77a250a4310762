import { searchFlowboardIcons } from '@loomdesk/ipc/constants/flowboardIcons'
import type { Gallery } from '../../gallery/gallery.ts'
import { FlowboardIcon } from './FlowboardIcon.tsx'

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
  },
} satisfies Gallery
