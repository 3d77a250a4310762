export { CommandExitError, CommandTimeoutError, structuredCommandSchema } from './command.ts'
export type { CommandRuntime, ShellCommand, ShellExecutor, StructuredCommand } from './command.ts'
export { formatRunCommandQuery, formatRunCommandQueryPreview } from './commandQuery.ts'
export {
  captureRunCommandsTimeoutFromContext,
  COMMAND_ENDING_MS,
  executeShellCommands,
} from './executeShellCommands.ts'
export type { ShellCommandResult, ShellCommandsOptions } from './executeShellCommands.ts'
export { coalesceAdjacentStringHeredocs, coalesceSplitHeredocCommands } from './heredoc.ts'
export { compatiblePowerShell, resolvePowerShellRuntime } from './powerShell.ts'
export type { PowerShellSearch } from './powerShell.ts'
export { killProcessTree } from './processTree.ts'
export { createRollingCollector } from './rollingCollector.ts'
export type { CollectedOutput, RollingCollector } from './rollingCollector.ts'
export { COMMAND_TIMEOUT_MS, createShellExecutor } from './shellExecutor.ts'
export type { ShellExecutorOptions } from './shellExecutor.ts'
export { shellIsUnverifiable } from './shellIsUnverifiable.ts'
export { COMMAND_OUTPUT_LIMIT, shortenOutput } from './truncateOutput.ts'
export type { OutputStore, TruncatedOutput, TruncateOptions } from './truncateOutput.ts'
