import { join } from 'node:path'
import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    // Nothing that a test starts may write to the data of the person who runs it.
    env: { LOOMDESK_DATA_DIR: join(import.meta.dirname, '.cache', 'test-data') },
    projects: [
      {
        test: {
          name: 'unit',
          include: ['{packages,src,tools,test/engine}/**/*.test.ts'],
          exclude: ['src/renderer/**', '**/node_modules/**'],
          // Tests that start processes take seconds on a busy machine.
          testTimeout: 30_000,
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
        },
      },
      {
        // Every component in a real browser.
        test: { name: 'gallery', include: ['src/renderer/src/gallery/*.test.ts'], testTimeout: 60_000 },
      },
      {
        test: {
          name: 'app',
          include: ['test/app/**/*.test.ts'],
          globalSetup: 'test/support/buildApplication.ts',
          testTimeout: 60_000,
        },
      },
    ],
  },
})
