/*
 * Gives the gallery one example of the instructions section, with made-up answers in place of the
 * real IPC calls. Two base objects hold the fields that most entries share, and each entry spreads
 * one of them and then overrides what differs. The entries cover a problem, a disabled rule, a
 * hidden skill, a workflow and a managed skill.
 */
import type { InstructionListing } from '@loomdesk/ipc/areas/instructions'
import type { Gallery } from '../../gallery/gallery.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { InstructionsSection } from './InstructionsSection.tsx'

const shop = '/home/ana/projects/corner-shop'
/**
 * Neither base sets managed, so an entry counts as part of the application only where it says so
 * itself.
 */
const file = { ofProject: true, disabled: false }
/**
 * "as const" keeps kind as the literal "skill" instead of a plain string, which the check against
 * InstructionListing needs. Fields written after the spread win, as with the workflow's kind.
 */
const command = { ...file, kind: 'skill', hidden: false, switchable: true } as const

/**
 * The config answer knows a single key and gives undefined for others. By the grouping in
 * SourceList the four rules split into three of the project and one own, the four commands into
 * two, one and one. "satisfies" checks the answers without widening their types.
 */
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
      commands: [
        { ...command, name: 'review', description: 'Reads changes', path: `${shop}/.tarvo/skills/review/SKILL.md` },
        {
          ...command,
          name: 'pdf',
          description: 'Fills in forms',
          path: `${shop}/.agents/skills/pdf/SKILL.md`,
          switchable: false,
          hidden: true,
        },
        {
          ...command,
          kind: 'workflow',
          name: 'ship',
          description: 'Releases a new version, from the list of changes to the announcement',
          path: '/home/ana/.tarvo/workflows/ship.md',
          ofProject: false,
          switchable: false,
        },
        {
          ...command,
          name: 'verify',
          description: 'Runs the application and proves that a change works',
          path: '/opt/loomdesk/skills/verify/SKILL.md',
          ofProject: false,
          managed: true,
          switchable: false,
        },
      ],
    } satisfies InstructionListing,
  },
} satisfies Gallery
