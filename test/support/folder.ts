import { mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'

/**
 * A new folder for the running test, removed once the test and its `afterEach` are through. Its path has no links in it.
 * Tests that run side by side hand in the `onTestFinished` of their own context; tests that share one folder, `afterAll`.
 */
export function useFolder(atEnd: (remove: () => void) => void = onTestFinished): string {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'loomdesk-test-')))
  // A program that has just been ended may still be writing for a moment.
  atEnd(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
  return folder
}
