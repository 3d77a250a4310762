import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { defineConfig } from 'vitest/config'
import { BaseSequencer, type TestSpecification } from 'vitest/node'

const unitTests = '{packages/*/src,src/main,src/shared,tools,test/engine}/**/*.test.ts'

/** A module that one file has replaced would stay replaced for the next one in its process. */
const mockingTests = globSync(unitTests, { cwd: import.meta.dirname }).filter((file) =>
  readFileSync(join(import.meta.dirname, file), 'utf8').includes('vi.mock('),
)

/**
 * Tests start processes, and a busy machine takes long for that. These limits only end what hangs. By default,
 * `expect.poll` gives up after a second.
 */
const patience = { testTimeout: 180_000, hookTimeout: 180_000, expect: { poll: { timeout: 60_000 } } }

/**
 * Most tests wait for processes that they have started, so there is a worker for each core. With one number for all projects,
 * none waits for the last test of another: "browser" comes first, and its long tests end while many short ones are left.
 */
const shared = { ...patience, maxWorkers: '100%' }

/** Loading the packages anew for each file takes longer than most tests. */
const manyInOneProcess = { isolate: false, setupFiles: ['test/support/cleanStart.ts'] }

/** Longer files come first, by the times of the last run. Where there was none, the size decides, and that misjudges one. */
class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    // oxlint-disable-next-line unicorn/no-array-sort -- It is no array.
    const sorted = await super.sort(files)
    return [...sorted.filter(isLongest), ...sorted.filter((file) => !isLongest(file))]
  }
}

function isLongest({ moduleId }: TestSpecification): boolean {
  return moduleId.endsWith('/kills.test.ts')
}

export default defineConfig({
  test: {
    sequence: { sequencer: LongestFirst },
    maxConcurrency: 3,
    globalSetup: 'test/support/memoryFolder.ts',
    env: {
      // Nothing that a test starts may write to the data of the person who runs it.
      LOOMDESK_DATA_DIR: join(import.meta.dirname, '.cache', 'test-data'),
      // Tests start dozens of processes of ours, which otherwise compile the same modules again and again.
      NODE_COMPILE_CACHE: join(import.meta.dirname, '.cache', 'node'),
    },
    projects: [
      {
        test: {
          name: 'unit',
          include: [unitTests],
          exclude: mockingTests,
          ...manyInOneProcess,
          ...shared,
        },
      },
      { test: { name: 'mocks', include: mockingTests, ...shared } },
      {
        // The interface: components and stores, in a page without a browser. Each file has a page and modules of its own,
        // in processes that go on: starting one for each file took longer than the tests.
        test: {
          name: 'page',
          pool: 'vmForks',
          include: ['src/renderer/**/*.test.{ts,tsx}'],
          exclude: ['src/renderer/src/gallery/**'],
          environment: 'happy-dom',
          setupFiles: 'test/support/page.ts',
          ...shared,
        },
      },
      {
        // Every component in a real browser, and the whole application.
        test: {
          name: 'browser',
          include: ['src/renderer/src/gallery/*.test.ts', 'test/app/**/*.test.ts'],
          globalSetup: 'test/support/buildApplication.ts',
          ...manyInOneProcess,
          ...shared,
          testTimeout: 600_000,
        },
      },
    ],
  },
})
