import type { InstructionListing } from '@loomdesk/ipc/areas/instructions'
import type { Gallery } from '../../gallery/gallery.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { InstructionsSection } from './InstructionsSection.tsx'

const shop = '/home/ana/projects/corner-shop'
const file = { ofProject: true, disabled: false }

export default {
  title: 'Instructions',
  examples: {
    'Of a project and a person': (
      <AppStoreProvider>
        <InstructionsSection />
      </AppStoreProvider>
    ),
  },
  answers: {
    'config:get': ({ key }: { key: string }) => (key === 'globalInstructions' ? 'Answer briefly.' : undefined),
    'instructions:list': {
      rules: [
        { ...file, name: 'Workspace AGENTS.md', path: `${shop}/AGENTS.md` },
        { ...file, name: 'notes', path: `${shop}/.tarvo/rules/notes.md`, problem: { reason: 'outside' } },
        { ...file, name: 'prices', path: `${shop}/.tarvo/rules/prices.md`, disabled: true },
        { ...file, name: 'Global AGENTS.md', path: '/home/ana/.tarvo/AGENTS.md', ofProject: false },
      ],
    } satisfies InstructionListing,
  },
} satisfies Gallery
