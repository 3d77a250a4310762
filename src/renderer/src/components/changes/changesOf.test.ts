/*
 * Checks the two-step reading in `changesOf.ts` by recording how many lines are there at each
 * publication. The bridge answers in place of the main process.
 */
import type { ChangedFile } from '@loomdesk/ipc/areas/git'
import { expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { changesOf } from './changesOf.ts'

test('The first lines of long changes are there before the rest, but not those of a file that stays folded', async () => {
  bridge.answer({
    'git:changedLines': ({ sessionId, beginning }) => {
      const isFolded = sessionId === 'folded'
      // The limit is 60,000 lines: 40,000 fit, 900,000 do not. The folded file is therefore left
      // out of the beginning as well, although its first 100 lines arrive.
      const files: ChangedFile[] = [{ path: 'a.ts', kind: 'added', added: isFolded ? 900_000 : 40_000, removed: 0 }]
      if (beginning) return { files, diff: printDiff(100), isBeginning: true }
      return { files, ...(!isFolded && { diff: printDiff(40_000) }) }
    },
  })
  expect(await countLinesOverTime('open')).toEqual([100, 40_000])
  expect(await countLinesOverTime('folded')).toEqual([undefined, undefined])
})

function printDiff(lines: number): string {
  return `diff --git a/a.ts b/a.ts\n@@ -0,0 +1,40000 @@${'\n+a'.repeat(lines)}`
}

async function countLinesOverTime(sessionId: string): Promise<unknown[]> {
  const counts: unknown[] = []
  const stop = changesOf(sessionId).subscribe(() => {
    const { value } = changesOf(sessionId).getState()
    counts.push(value?.diffs.get('a.ts')?.lines.length)
  })
  // The second publication comes after a further picture and request, so the test has to wait for
  // it.
  await expect.poll(() => counts).toHaveLength(2)
  stop()
  return counts
}
