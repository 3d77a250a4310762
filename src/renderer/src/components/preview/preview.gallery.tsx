/*
 * Sets up the preview settings for display with two examples, one for the project `shop` and one
 * without any project. The canned answer to `preview:settings` holds an entry with an error next
 * to an entry with a recipe, so both kinds of row can be seen.
 */
import type { PreviewRecipe, PreviewSettings as Settings } from '@loomdesk/ipc/areas/preview'
import type { Gallery } from '../../gallery/gallery.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { PreviewSettings, ProjectPreviews } from './PreviewSettings.tsx'

/**
 * Has neither name nor command, so an example that spreads it must add both to make a whole
 * recipe.
 */
const recipe: Omit<PreviewRecipe, 'command' | 'name'> = { version: 1, cleanup: 'stop-job', args: [], env: {} }

export default {
  title: 'Previews of a project',
  examples: {
    'With recipes': (
      <SectionCard title="Preview">
        <ProjectPreviews sessionId="s" projectId="shop" />
      </SectionCard>
    ),
    'Without a project': <PreviewSettings />,
  },
  answers: {
    'preview:settings': {
      projectId: 'shop',
      authenticatedBrowser: true,
      recipes: [
        { name: 'API', error: 'The recipe "API" is not valid: A recipe cannot declare port and portRange together.' },
        { name: 'Web site', recipe: { ...recipe, name: 'Web site', command: 'npm run dev -- --port ${PORT}' } },
      ],
    } satisfies Settings,
  },
} satisfies Gallery
