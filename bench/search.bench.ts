/*
 * Compares the engine's search and glob executors with plain ripgrep runs over a generated tree of
 * 100,000 small files. The tree is built once in a temporary folder and shared by the comparisons,
 * which run one after the other through `compare`. The folder is removed at the end, also when a
 * comparison throws.
 */
import { execFile } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { quickScope } from '@loomdesk/engine-core/access'
import { findRipgrep } from '@loomdesk/engine-core/ripgrep'
import { createGlobExecutor, createSearchExecutor } from '@loomdesk/engine-core/search'
import { getFileIndex } from '@loomdesk/engine-core/workspace-index'
import { type Measurement, timeByTurns } from './measure.ts'

const FOLDERS = 1000
const FILES_PER_FOLDER = 100
const ROUNDS = 15

export const title = 'Searches of agents in 100,000 files'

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
    // By default `execFile` rejects once the output passes its buffer limit, and `--files` prints
    // 100,000 paths, so the limit is lifted. The working folder makes `./` mean the generated
    // tree.
    const ripgrep = (...args: string[]) => promisify(execFile)(program, args, { cwd: root, maxBuffer: Infinity })

    // The pattern finds one line, in `module7.ts` of `folder99`: without `\b` it would also match
    // the values 990 to 999. The glob that counts on a known list comes after the one that has the
    // files listed.
    return [
      await compare(
        'search_codebase',
        () => search(String.raw`value7 = 99\b`, root, context),
        () => ripgrep('--line-number', String.raw`value7 = 99\b`, './'),
      ),
      await compare(
        'glob, with the files listed anew',
        async () => {
          // A lifetime of 0 ms makes a list from an earlier round too old to use, so the listing
          // is part of the time.
          await getFileIndex(root, { ttlMs: 0 })
          return glob('**/module7.ts', root, context)
        },
        () => ripgrep('--files'),
      ),
      await compare(
        'glob, with the files already listed',
        () => glob('**/module7.ts', root, context),
        () => ripgrep('--files'),
        { under: 20 },
      ),
    ]
  } finally {
    rmSync(root, { recursive: true })
  }
}

/**
 * Folder 57 becomes `packages/area17/folder57`, since 57 % 20 is 17. Its `module7.ts` begins with
 * `export const value7 = 57`, followed by 30 comment lines that the search has to read past.
 */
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

async function compare(
  name: string,
  work: () => Promise<unknown>,
  alone: () => Promise<unknown>,
  goal: Measurement['goal'] = { underTimes: 1.2 },
): Promise<Measurement> {
  // Both jobs run in the same rounds, so a slow spell of the machine touches both. The default
  // goal is relative to ripgrep; a caller can pass an absolute one instead, such as 20 ms.
  const times = await timeByTurns(ROUNDS, { alone, work })
  return { name, value: times.work, unit: 'ms', baseline: { name: 'ripgrep alone', value: times.alone }, goal }
}
