import type { AnswerPart } from '../../support/modelServer/index.ts'

/** What a model says to have a command run. */
export function run(command: string): AnswerPart {
  return { call: 'run_commands', input: { commands: [command] } }
}
