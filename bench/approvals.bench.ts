/*
 * Times the decisions whether a shell command and a file edit may go ahead, each against a long
 * list of rules, and compares them with starting a small process. The rules are made so that
 * nearly all of them miss, and both cases must end in 'allow', so a wrong verdict stops the
 * benchmark.
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { parsePathRules, quickScope } from '@loomdesk/engine-core/access'
import { declareBuiltinTool } from '@loomdesk/engine-core/tools'
import { describeToolCall } from '@loomdesk/engine-shared'
import { classifyShellCommands } from '../src/main/approvals/commandRules.ts'
import { classifyToolPaths } from '../src/main/approvals/toolPolicy.ts'
import { type Measurement, timeByTurns } from './measure.ts'

const ROUNDS = 200
const RULES = 1000

export const title = 'Decisions about what agents may do, with 1,000 rules'

/** Each command of each agent waits for the decision whether it may run. */
export async function bench(): Promise<Measurement[]> {
  const cwd = mkdtempSync(join(tmpdir(), 'bench-approvals-'))
  for (let index = 0; index < RULES; index++) mkdirSync(join(cwd, `folder${index}`))
  const scope = quickScope('normal', cwd)
  const programs = Array.from({ length: RULES / 2 }, (_, index) => `program${index}`)
  // That makes 502 rules that allow and 500 that deny. The two that fit the command stand behind
  // 500 that do not, so a search from the front passes all of those first.
  const rules = { allow: [...programs.map((name) => `${name} run`), 'npm test*', 'tail'], deny: programs }
  // One line with three commands: 'npm test*' covers the first two and 'tail' the last.
  const commands = ['npm test --workspace "packages/app" && npm test -- --reporter dot | tail -n 20']

  // Each rule denies one of the folders made above. The edited a.ts lies in none of them, so no
  // denial applies.
  const texts = Array.from({ length: RULES }, (_, index) => `denegar Todo(${cwd}/folder${index}/**)`)

  const times = await timeByTurns(ROUNDS, {
    spawn: () => spawnSync(process.execPath, ['--version']),
    command() {
      const verdict = classifyShellCommands(commands, rules, 'linux')
      const facts = describeToolCall(declareBuiltinTool('run_commands', cwd), { commands })
      const paths = classifyToolPaths(facts, scope)
      if (verdict !== 'allow' || paths.verdict !== 'allow') throw new Error('The command should have been allowed.')
    },
    edit() {
      // Reading the 1,000 rules from their texts is part of the time of each edit.
      const { rules: pathRules } = parsePathRules(texts, 'user')
      const facts = describeToolCall(declareBuiltinTool('editor', cwd), { path: 'a.ts' })
      const paths = classifyToolPaths(facts, { ...scope, rules: pathRules })
      if (paths.verdict !== 'allow') throw new Error('The edit should have been allowed.')
    },
  })
  rmSync(cwd, { recursive: true })
  const baseline = { name: 'the start of a small program', value: times.spawn }
  return [
    { name: 'about a command', value: times.command, unit: 'ms', baseline, goal: { under: 1 } },
    { name: 'about an edit', value: times.edit, unit: 'ms', baseline, goal: { under: 1 } },
  ]
}
