import { TimeoutError, type AgentToolContext } from '@loomdesk/engine-shared'
import { z } from 'zod'

/** A program with its arguments, run without a shell. */
export const structuredCommandSchema = z.strictObject({
  command: z.string().regex(/\S/, 'The command is empty.'),
  args: z.array(z.string()).default([]),
})

type StructuredCommand = z.input<typeof structuredCommandSchema>

/** A text is a command line for the platform's shell. */
export type ShellCommand = string | StructuredCommand

/** What holds for one call only. */
export interface CommandRuntime {
  /** Laid over the environment that all commands of the executor have. */
  env?: Record<string, string>
  /** Takes the place of the executor's own time limit. */
  timeoutMs?: number
  /**
   * Masked in whatever the command prints. Nobody sees its last lines while it runs: they may hold the beginning of a secret
   * that goes on.
   */
  secrets?: readonly string[]
}

/** Runs a command and answers what it printed. It fails with a `CommandExitError` when the command did not succeed. */
export type ShellExecutor = (
  command: ShellCommand,
  cwd: string,
  context: AgentToolContext,
  runtime?: CommandRuntime,
) => Promise<string>

/** The command ran, but ended with another exit code than 0 or by a signal. */
export class CommandExitError extends Error {
  override name = 'CommandExitError'
  readonly output: string

  constructor(message: string, output: string) {
    super(message)
    this.output = output
  }
}

export class CommandTimeoutError extends TimeoutError {
  /** What it had printed until then. It tells where the command hung. */
  readonly output: string

  constructor(timeoutMs: number, output: string) {
    super(`Command timed out after ${timeoutMs}ms`, timeoutMs)
    this.output = output
  }
}
