import { execFile } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { WorkspaceHistory } from '../src/main/checkpoints/workspaceHistory.ts'
import { type Measurement, timeByTurns } from './measure.ts'

const FOLDERS = 1000
const FILES_PER_FOLDER = 100
const ROUNDS = 9

export const title = 'Checkpoints among 100,000 files'

/** What it takes to keep the files of a session when a message is sent, against `git status`. */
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
    const workspace = new WorkspaceHistory({ folder, sessionId: 'session', root: join(root, 'checkpoints', 'session') })
    const times = await timeByTurns(ROUNDS, {
      status: () => git('status', '--porcelain'),
      async checkpoint(round) {
        writeFileSync(join(folder, 'area0/folder0/0.ts'), `${round}`)
        if (await workspace.isAvailable()) await workspace.keep(await workspace.capture(), `${round}`, 'turn-end')
      },
    })
    const baseline = { name: 'git status', value: times.status }
    return [{ name: 'a checkpoint', value: times.checkpoint, unit: 'ms', baseline, goal: { underTimes: 2 } }]
  } finally {
    rmSync(root, { recursive: true })
  }
}
