import { spawnSync } from 'node:child_process'
import { tmpdir } from 'node:os'
import { parsePathRules, quickScope } from '@loomdesk/engine-core'
import { classifyShellCommands } from '../src/main/approvals/commandRules.ts'
import { classifyToolPaths } from '../src/main/approvals/toolPolicy.ts'
import type { Measurement } from '../tools/bench.ts'
import { median, time } from './measure.ts'

const ROUNDS = 200
const RULES = 1000

/** Each command of each agent waits for the decision whether it may run. */
export async function bench(): Promise<Measurement[]> {
  const cwd = tmpdir()
  const scope = quickScope('normal', cwd)
  const programs = Array.from({ length: RULES / 2 }, (_, index) => `program${index}`)
  const rules = { allow: [...programs.map((name) => `${name} run`), 'npm test*', 'tail'], deny: programs }
  const commands = ['npm test --workspace "packages/app" && npm test -- --reporter dot | tail -n 20']

  const texts = Array.from({ length: RULES }, (_, index) => `denegar Todo(${cwd}/folder${index}/**)`)

  const spawned: number[] = []
  const decided: number[] = []
  const decidedByPath: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) {
    spawned.push(await time(() => spawnSync(process.execPath, ['--version'])))
    decided.push(
      await time(() => {
        const verdict = classifyShellCommands(commands, rules, 'linux')
        const paths = classifyToolPaths('run_commands', { commands }, scope, cwd)
        if (verdict !== 'allow' || paths.verdict !== 'allow') throw new Error('The command should have been allowed.')
      }),
    )
    decidedByPath.push(
      await time(() => {
        const { rules: pathRules } = parsePathRules(texts, 'user')
        const paths = classifyToolPaths('editor', { path: 'a.ts' }, { ...scope, rules: pathRules }, cwd)
        if (paths.verdict !== 'allow') throw new Error('The edit should have been allowed.')
      }),
    )
  }
  const [spawnTime, decisionTime, pathDecisionTime] = [median(spawned), median(decided), median(decidedByPath)]
  return [
    {
      name: `decision about a command with ${RULES} rules`,
      baseline: 'the start of a small program',
      ratio: decisionTime / spawnTime,
      detail: `${decisionTime.toFixed(2)} ms and ${spawnTime.toFixed(2)} ms`,
    },
    {
      name: `decision about an edit with ${RULES} rules`,
      baseline: 'the start of a small program',
      ratio: pathDecisionTime / spawnTime,
      detail: `${pathDecisionTime.toFixed(2)} ms and ${spawnTime.toFixed(2)} ms`,
    },
  ]
}
