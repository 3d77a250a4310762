import { execFile } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { createGlobExecutor, createSearchExecutor, findRipgrep, getFileIndex, quickScope } from '@loomdesk/engine-core'
import type { Measurement } from '../tools/bench.ts'
import { median, time } from './measure.ts'

const FOLDERS = 1000
const FILES_PER_FOLDER = 100
const ROUNDS = 15

/** What an agent's searches cost in a large project, against ripgrep doing the same alone. */
export async function bench(): Promise<Measurement[]> {
  const root = mkdtempSync(join(tmpdir(), 'bench-search-'))
  try {
    createTree(root)
    const context = { sessionId: 'session', agentId: 'agent', iteration: 1 }
    const scope = quickScope('normal', root)
    const search = createSearchExecutor({ scope })
    const glob = createGlobExecutor({ scope })
    const program = await findRipgrep()
    if (!program) throw new Error('There is no ripgrep for this machine.')
    const ripgrep = (...args: string[]) => promisify(execFile)(program, args, { cwd: root, maxBuffer: Infinity })

    return [
      await compare(
        'search_codebase in 100,000 files',
        () => search(String.raw`value7 = 99\b`, root, context),
        () => ripgrep('--line-number', String.raw`value7 = 99\b`, './'),
      ),
      await compare(
        'glob in 100,000 files, listed anew',
        async () => {
          await getFileIndex(root, { ttlMs: 0 })
          return glob('**/module7.ts', root, context)
        },
        () => ripgrep('--files'),
      ),
      await compare(
        'glob in 100,000 files, already listed',
        () => glob('**/module7.ts', root, context),
        () => ripgrep('--files'),
      ),
    ]
  } finally {
    rmSync(root, { recursive: true })
  }
}

function createTree(root: string): void {
  for (let folder = 0; folder < FOLDERS; folder++) {
    const path = join(root, 'packages', `area${folder % 20}`, `folder${folder}`)
    mkdirSync(path, { recursive: true })
    for (let file = 0; file < FILES_PER_FOLDER; file++) {
      writeFileSync(
        join(path, `module${file}.ts`),
        `export const value${file} = ${folder}\n${'// A line.\n'.repeat(30)}`,
      )
    }
  }
}

/** Turn by turn, so that whatever else the machine does slows both. */
async function compare(
  name: string,
  work: () => Promise<unknown>,
  alone: () => Promise<unknown>,
): Promise<Measurement> {
  const times: number[] = []
  const aloneTimes: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    aloneTimes.push(await time(alone))
    times.push(await time(work))
  }
  const [ms, aloneMs] = [median(times), median(aloneTimes)]
  return {
    name,
    baseline: 'ripgrep alone',
    ratio: ms / aloneMs,
    detail: `${ms.toFixed(1)} ms and ${aloneMs.toFixed(1)} ms`,
  }
}
