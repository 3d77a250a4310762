import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { tmpdir } from 'node:os'
import { setTimeout as delay } from 'node:timers/promises'
import { createShellExecutor } from '@loomdesk/engine-core/shell'
import { getDefaultShell, getShellArgs } from '@loomdesk/engine-shared'
import { type Measurement, median, time } from './measure.ts'

const ROUNDS = 100
const LONG_ROUNDS = 15

export const title = 'Commands of agents'

/** What an agent's command costs beyond the process itself: its pipe, its limits, and the care that nothing is left. */
export async function bench(): Promise<Measurement[]> {
  const cwd = tmpdir()
  const executor = createShellExecutor()
  const context = { sessionId: 'bench', agentId: 'bench', iteration: 0 }
  const shell = getDefaultShell(process.platform, process.env)

  const bare: number[] = []
  const executed: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) {
    bare.push(await time(() => spawnBare(shell, getShellArgs(shell, 'echo ok'), cwd)))
    executed.push(await time(() => executor('echo ok', cwd, context)))
    // It gets ready for the next command, which comes only when a model has thought.
    await delay(20)
  }
  const baseline = { name: 'the bare spawn of its shell', value: median(bare) }

  const unseen: number[] = []
  const seen: number[] = []
  const print = (showOutput?: () => void) =>
    executor('yes "one of many lines" | head -c 100000000', cwd, { ...context, showOutput })
  for (let round = 0; round < LONG_ROUNDS; round += 1) {
    unseen.push(await time(() => print()))
    seen.push(await time(() => print(() => {})))
  }
  return [
    { name: 'a short command', value: median(executed), unit: 'ms', baseline },
    {
      name: 'a command that prints 100 MB, with its last lines in sight',
      value: median(seen),
      unit: 'ms',
      baseline: { name: 'the same, seen by nobody', value: median(unseen) },
      goal: { underTimes: 1.1 },
    },
  ]
}

async function spawnBare(shell: string, args: string[], cwd: string): Promise<void> {
  const child = spawn(shell, args, { cwd, stdio: ['ignore', 'pipe', 'pipe'] })
  child.stdout.resume()
  child.stderr.resume()
  await once(child, 'close')
}
