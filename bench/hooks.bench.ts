/*
 * Compares a hook run by the engine's lifecycle with the same script started directly by bash,
 * both with the same payload. The two take turns in every round, so a busy machine slows both, and
 * the difference is what the lifecycle adds.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { HookLifecycle } from '@loomdesk/engine-core/hooks'
import { openBase } from '../src/main/service/index.ts'
import { makeFolderOnDisk, type Measurement, median, time } from './measure.ts'
import { silentLog } from './silentLog.ts'

const ROUNDS = 100

export const title = 'Hooks'

/** What each step of an agent waits for where somebody checks it with a hook, beyond the hook's own program. */
export async function bench(): Promise<Measurement[]> {
  const folder = makeFolderOnDisk()
  const homeDir = join(folder, 'home', '.tarvo')
  const hook = join(homeDir, 'hooks', 'tool_call.sh')
  for (const path of [join(hook, '..'), join(folder, 'data')]) mkdirSync(path, { recursive: true })
  // The script only reads its input to the end, so hardly any of the time is its own work.
  writeFileSync(hook, 'cat > /dev/null\n')
  const base = openBase({ dataDir: join(folder, 'data'), homeDir, host: 'desktop', log: silentLog })
  const lifecycle = new HookLifecycle({ ...base, isIsolated: () => false, isConfirmed: () => true })
  const payload = { tool_call: { name: 'run_commands', input: { commands: ['npm test'] } } }
  const ids = { sessionId: 'bench', runId: 'bench', correlationId: 'bench' }
  const place = { projectPath: folder, workspaceRoot: folder }
  const bare: number[] = []
  const executed: number[] = []
  try {
    for (let round = 0; round < ROUNDS; round += 1) {
      bare.push(await time(() => runBare(hook, JSON.stringify(payload), folder)))
      executed.push(await time(() => lifecycle.run({ hookName: 'tool_call', ...ids, place, describe: () => payload })))
      // A pause between the rounds, outside both times.
      await delay(20)
    }
    const baseline = { name: 'the bare program', value: median(bare) }
    return [
      { name: 'a hook before a tool call', value: median(executed), unit: 'ms', baseline, goal: { underTimes: 1.1 } },
    ]
  } finally {
    await lifecycle.dispose()
    rmSync(folder, { recursive: true, force: true })
  }
}

async function runBare(hook: string, payload: string, cwd: string): Promise<void> {
  const child = spawn('bash', [hook], { cwd, stdio: 'pipe' })
  // The output is read and dropped, because the close event waits until these streams have ended.
  child.stdout.resume()
  child.stderr.resume()
  // Ending the input lets cat finish. With an open one it would wait for more and the child would
  // not exit.
  child.stdin.end(payload)
  // Rejects if bash can't be started. The exit code is not looked at, so a failing script counts
  // like any other.
  await once(child, 'close')
}
