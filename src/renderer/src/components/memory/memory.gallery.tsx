/*
 * Sets up the three memory sections with fixed answers in place of real ones. Under examples is
 * what gets drawn, each section in its own AppStoreProvider; under answers is the reply for each
 * IPC channel, either a value or a function of the request.
 */
import type { Gallery } from '../../gallery/gallery.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { AgentMemorySection } from './AgentMemorySection.tsx'
import { MemorySettingsSection } from './MemorySettingsSection.tsx'
import { TeamMemorySection } from './TeamMemorySection.tsx'

/**
 * In milliseconds, 86,400,000. It sets updatedAt back from now, so the notes keep the same ages
 * whenever the gallery is opened.
 */
const day = 24 * 60 * 60_000
/**
 * The fields that the notes of projectMemory:list have in common. It is spread first, so what
 * follows wins: the second note replaces the id and moves updatedAt back 12 days, while the first
 * keeps both as they are here.
 */
const note = { id: 'a', createdAt: 0, updatedAt: Date.now() }

/**
 * The data is picked to reach different branches: a proposal of each scope, a file with a
 * description and one without, and a conflict between a voice with a role and one without. Of the
 * config keys only memory.runtime has a value, which is what makes the recall fields appear. Its
 * 5000 ms are shown as 5 seconds; in the status, 640 ms reads 0.6 and 18,400 bytes round up to 18.
 */
export default {
  title: 'What agents remember',
  examples: {
    'With recall': (
      <AppStoreProvider>
        <MemorySettingsSection />
      </AppStoreProvider>
    ),
    'Of a project': (
      <AppStoreProvider>
        <AgentMemorySection />
      </AppStoreProvider>
    ),
    'Of a team': (
      <AppStoreProvider>
        <TeamMemorySection />
      </AppStoreProvider>
    ),
  },
  answers: {
    'config:get': ({ key }: { key: string }) =>
      key === 'memory.runtime'
        ? { automaticRecall: true, maxMemories: 5, latencyBudgetMs: 5000, preloadRam: true, model: null }
        : undefined,
    'memory:status': { loaded: true, files: 12, bytes: 18_400, lastRecallMs: 640, injected: 3 },
    'memory:proposals': [
      {
        id: 'p',
        scope: 'individual',
        description: 'Deploys wait until the warehouse has closed, at 18:00',
        text: 'The stock is counted in the database until then.',
        createdAt: Date.now(),
      },
      { id: 'q', scope: 'team', subject: 'Ben', text: 'I review the checkout by Friday.', createdAt: Date.now() },
    ],
    'teamMemory:overview': {
      directory: `/home/ana/projects/notes-app/.tarvo/team-memory/`,
      people: ['Ana Díaz', 'Ben'],
      topics: ['prices'],
      active: 3,
      superseded: 1,
      conflicts: [
        [
          {
            subject: 'Ana Díaz',
            role: 'lead',
            date: '2027-01-05',
            kind: 'decision',
            body: 'Prices are kept in cents.',
          },
          { subject: 'Ben', date: '2027-03-01', kind: 'decision', body: 'Prices are kept as decimals.' },
        ],
      ],
    },
    'teamMemory:person': '# Ana Díaz\n\n### 2027-01-05 · decision · Ana Díaz (lead)\n\nPrices are kept in cents.',
    'projectMemory:list': [
      { ...note, kind: 'decision', text: 'Orders are kept in cents, never in euros.' },
      { ...note, id: 'b', kind: 'convention', text: 'Indent with tabs.', updatedAt: Date.now() - 12 * day },
      {
        ...note,
        id: 'c',
        kind: 'warning',
        text: 'The staging database is shared with the warehouse team. Ask them before you change its schema, and never run the seeds there: they delete the open deliveries.',
        updatedAt: Date.now() - day,
      },
    ],
    'memory:list': {
      enabled: true,
      entries: [
        { fileName: 'ana.md', description: 'Ana leads the shop and reviews every change of the checkout', ageDays: 0 },
        { fileName: 'CATEGORIAS.md', ageDays: 41 },
      ],
      indexTruncated: true,
      directory: '/srv/notes/',
      customDirectory: true,
      oversized: ['history.md'],
    },
    'memory:read': { description: 'Ana leads the shop', text: 'Ana leads the shop. She reviews every change.' },
  },
} satisfies Gallery
