import { execFile } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { WorkspaceHistory } from '../packages/engine-core/src/checkpoints/workspaceHistory.ts'
import { type Measurement, timeByTurns } from './measure.ts'

const FOLDERS = 1000
const FILES_PER_FOLDER = 100
const ROUNDS = 9

export const title = 'Checkpoints among 100,000 files'

/**
 * What it takes to keep the files of a session when a message is sent, against `git status`, and what a large file adds that is
 * not committed.
 */
export async function bench(): Promise<Measurement[]> {
  const root = mkdtempSync(join(tmpdir(), 'bench-checkpoints-'))
  const folder = join(root, 'project')
  const git = (...args: string[]) => promisify(execFile)('git', args, { cwd: folder, maxBuffer: Infinity })
  try {
    for (let name = 0; name < FOLDERS; name++) {
      const path = join(folder, `area${name % 20}`, `folder${name}`)
      mkdirSync(path, { recursive: true })
      for (let file = 0; file < FILES_PER_FOLDER; file++) writeFileSync(join(path, `${file}.ts`), `${name} ${file}\n`)
    }
    await git('init')
    await git('add', '.')
    await git('-c', 'user.name=A', '-c', 'user.email=a@b.example', 'commit', '--quiet', '--message=First')
    const take = async (sessionId: string, name: string) => {
      const workspace = new WorkspaceHistory({ folder, sessionId, root: join(root, 'checkpoints', sessionId) })
      if (await workspace.isAvailable()) await workspace.keep(await workspace.capture(), name, 'turn-end')
    }
    const change = (round: number) => writeFileSync(join(folder, 'area0/folder0/0.ts'), `${round}`)
    await take('session', 'first')
    const times = await timeByTurns(ROUNDS, {
      status: () => git('status', '--porcelain'),
      async checkpoint(round) {
        change(round)
        await take('session', `${round}`)
      },
      nextSession: (round) => take(`session-${round}`, 'first'),
    })
    const large = join(folder, 'large.bin')
    const beside = await timeByTurns(ROUNDS, {
      async without(round) {
        rmSync(large, { force: true })
        await take(`without-${round}`, 'first')
      },
      async with(round) {
        writeFileSync(large, '')
        truncateSync(large, 600 * 2 ** 20)
        await take(`with-${round}`, 'first')
      },
    })
    const baseline = { name: 'git status', value: times.status }
    return [
      { name: 'a checkpoint', value: times.checkpoint, unit: 'ms', baseline, goal: { underTimes: 2 } },
      { name: 'the first one of a session', value: times.nextSession, unit: 'ms', baseline, goal: { underTimes: 2 } },
      {
        name: 'beside a new file of 600 MB',
        value: beside.with,
        unit: 'ms',
        baseline: { name: 'without it', value: beside.without },
        goal: { underTimes: 1.2 },
      },
    ]
  } finally {
    rmSync(root, { recursive: true })
  }
}
