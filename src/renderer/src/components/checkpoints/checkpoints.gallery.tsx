/*
 * Shows the checkpoint section in the gallery with an undo that was cut short, fed by fixed
 * answers instead of an engine.
 */
import type { Gallery } from '../../gallery/gallery.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { CheckpointsSection } from './CheckpointsSection.tsx'

/**
 * In milliseconds. The checkpoints are 90, 20 and 1 minutes old, counted from when this module
 * loads.
 */
const minute = 60_000

/**
 * The answers cover awkward content: a message and a path too long for one line, and a checkpoint
 * with an empty message that has a label key instead. The pending undo names run 1, the middle
 * checkpoint.
 */
export default {
  title: 'Checkpoints',
  examples: {
    'After an undo that was cut short': (
      <AppStoreProvider>
        <CheckpointsSection />
      </AppStoreProvider>
    ),
  },
  answers: {
    'checkpoint:list': [
      { runCount: 0, ref: 'a', createdAt: Date.now() - 90 * minute, nextMessage: 'Fix the broken links in the docs' },
      {
        runCount: 1,
        ref: 'b',
        createdAt: Date.now() - 20 * minute,
        nextMessage:
          'Now write a test for each of them, so that nobody breaks them again, and run it with every change of the documentation',
      },
      { runCount: 2, ref: 'c', createdAt: Date.now() - minute, nextMessage: '', label: 'jobs.agentWentOn' },
    ],
    'rewind:pendingCheck': { pending: true, runCount: 1, startedAt: Date.now() },
    'rewind:preview': {
      messagesRemoved: 6,
      filesRestored: ['docs/links.md', 'docs/a-page-with-a-very-long-name/that-does-not-fit-into-one-line/index.md'],
      ignoredFiles: { restored: ['.env'], kept: [] },
      filesTooLarge: ['data/shop.sqlite', 'models/checkpoint-0412.safetensors'],
      blockedReasons: [],
    },
  },
} satisfies Gallery
