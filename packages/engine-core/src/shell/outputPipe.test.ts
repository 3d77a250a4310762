import { existsSync, mkdtempSync, utimesSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { takeOutputPipe } from './outputPipe.ts'

test.skipIf(process.platform === 'win32')('what a killed process has left of its pipes is removed', async () => {
  const left = mkdtempSync(join(tmpdir(), 'loomdesk-output-'))
  utimesSync(left, 0, 0)
  const pipe = await takeOutputPipe(() => {})
  expect(pipe).toBeDefined()
  pipe?.reader.destroy()
  await expect.poll(() => existsSync(left)).toBe(false)
})
