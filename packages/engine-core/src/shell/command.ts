import type { AgentToolContext } from '@loomdesk/engine-shared'
import { z } from 'zod'

/** A program with its arguments, run without a shell. */
export const structuredCommandSchema = z.strictObject({
  command: z.string().regex(/\S/, 'The command is empty.'),
  args: z.array(z.string()).default([]),
})

export type StructuredCommand = z.input<typeof structuredCommandSchema>

/** A text is a command line for the platform's shell. */
export type ShellCommand = string | StructuredCommand

/** What holds for one call only. */
export interface CommandRuntime {
  /** Laid over the environment that all commands of the executor have. */
  env?: Record<string, string>
  /** Takes the place of the executor's own time limit. */
  timeoutMs?: number
  /** Masks secrets. Whatever leaves the executor as text has gone through it. */
  redact?: (text: string) => string
}

/** Runs a command and answers what it printed. It fails with a `CommandFailure` when the command ran without success. */
export type ShellExecutor = (
  command: ShellCommand,
  cwd: string,
  context: AgentToolContext,
  runtime?: CommandRuntime,
) => Promise<string>

/** A command that ran, but did not succeed, with what it printed until its end. */
export interface CommandFailure extends Error {
  output: string
}

/** The command ended by itself or by a signal, and not with the exit code 0. */
export class CommandExitError extends Error implements CommandFailure {
  override name = 'CommandExitError'
  readonly output: string

  constructor(message: string, output: string) {
    super(message)
    this.output = output
  }
}
