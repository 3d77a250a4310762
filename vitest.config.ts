import { join } from 'node:path'
import { defineConfig } from 'vitest/config'

/** By default, `expect.poll` gives up after a second: too soon on a busy machine. */
const patience = { expect: { poll: { timeout: 60_000 } } }

/**
 * Tests with a browser come after the others, a few at a time: each starts a dozen processes, and a machine that does too
 * much at once answers none of them in time. Their limits only end what hangs.
 */
const withBrowser = {
  ...patience,
  maxWorkers: 3,
  sequence: { groupOrder: 1 },
  testTimeout: 240_000,
  hookTimeout: 120_000,
}

export default defineConfig({
  test: {
    maxConcurrency: 3,
    // Nothing that a test starts may write to the data of the person who runs it.
    env: { LOOMDESK_DATA_DIR: join(import.meta.dirname, '.cache', 'test-data') },
    projects: [
      {
        test: {
          name: 'unit',
          include: ['{packages,src,tools,test/engine}/**/*.test.ts'],
          exclude: ['src/renderer/**', '**/node_modules/**'],
          // Tests that start processes take long on a busy machine. These limits only end what hangs.
          testTimeout: 180_000,
          hookTimeout: 180_000,
          ...patience,
        },
      },
      {
        // The interface: components and stores, in a page without a browser.
        test: {
          name: 'page',
          include: ['src/renderer/**/*.test.{ts,tsx}'],
          exclude: ['src/renderer/src/gallery/**'],
          environment: 'happy-dom',
          setupFiles: 'test/support/page.ts',
          testTimeout: 60_000,
        },
      },
      {
        // Every component in a real browser.
        test: { name: 'gallery', include: ['src/renderer/src/gallery/*.test.ts'], ...withBrowser },
      },
      {
        test: {
          name: 'app',
          include: ['test/app/**/*.test.ts'],
          globalSetup: 'test/support/buildApplication.ts',
          ...withBrowser,
        },
      },
    ],
  },
})
