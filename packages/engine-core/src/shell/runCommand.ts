import { LONGEST_DELAY_MS, type AgentToolContext } from '@loomdesk/engine-shared'
import { CommandExitError, CommandTimeoutError, type CommandRuntime } from './command.ts'
import { LastLines } from './lastLines.ts'
import { createRollingCollector, type CollectedOutput, type RollingCollector } from './rollingCollector.ts'
import { runProcess, type ProcessRequest } from './runProcess.ts'
import { shortenOutput, type OutputStore } from './truncateOutput.ts'

const LEFT_PROCESSES_NOTICE =
  '[The command left processes running in the background. They were stopped. Start what has to go on with background_job.]'

export interface RunCommandOptions {
  context: AgentToolContext
  timeoutMs: number
  maxOutputChars: number
  combineOutput: boolean
  artifactStore?: OutputStore
  redact?: CommandRuntime['redact']
}

/** Runs a program and answers its output, cut to the length that a model is shown. */
export async function runCommand(request: ProcessRequest, options: RunCommandOptions): Promise<string> {
  const { context, timeoutMs, combineOutput, maxOutputChars, redact } = options
  const lastLines = context.showOutput && new LastLines(context.showOutput, redact)
  // Twice of what is shown: a secret that the cut leaves half would not be recognised, and must stay outside.
  const stdout = showWhileCollecting(createRollingCollector(2 * maxOutputChars), lastLines)
  const stderr = combineOutput ? stdout : showWhileCollecting(createRollingCollector(2 * maxOutputChars), lastLines)

  const timeout = new AbortController()
  const timer = setTimeout(() => timeout.abort(), Math.min(timeoutMs, LONGEST_DELAY_MS))
  const signal = context.signal ? AbortSignal.any([context.signal, timeout.signal]) : timeout.signal
  const end = await runProcess(request, { stdout, stderr }, signal).finally(() => {
    clearTimeout(timer)
    lastLines?.end()
  })
  if (end.wasStopped) context.signal?.throwIfAborted()

  const isSuccess = end.exitCode === 0
  const outputs = isSuccess || combineOutput ? [stdout.snapshot()] : [stdout.snapshot(), stderr.snapshot()]
  const output = await presentOutput(outputs, end.leftProcesses, options)
  if (end.wasStopped) throw new CommandTimeoutError(timeoutMs, output)
  if (isSuccess) return output
  const message =
    end.exitCode === null ? `Command was ended by ${end.exitSignal}` : `Command exited with code ${end.exitCode}`
  throw new CommandExitError(message, output)
}

function showWhileCollecting(collector: RollingCollector, lastLines: LastLines | undefined): RollingCollector {
  if (!lastLines) return collector
  return {
    ...collector,
    append(output) {
      collector.append(output)
      lastLines.append(output)
    },
  }
}

async function presentOutput(
  outputs: readonly CollectedOutput[],
  leftProcesses: boolean,
  { context, maxOutputChars, artifactStore, redact = String }: RunCommandOptions,
): Promise<string> {
  const texts = outputs.map((output) => joinKeptOutput(output, maxOutputChars))
  if (leftProcesses) texts.push(LEFT_PROCESSES_NOTICE)
  const text = redact(texts.reduce(joinWithLineBreak))
  const isComplete = outputs.every((output) => !output.fullCapped)
  const totalChars = isComplete ? text.length : outputs.reduce((sum, output) => sum + output.totalChars, 0)
  return shortenOutput(text, context, artifactStore, { maxChars: maxOutputChars, totalChars })
}

function joinWithLineBreak(text: string, next: string): string {
  return text === '' || next === '' || text.endsWith('\n') ? text + next : `${text}\n${next}`
}

/** Everything that was kept of an output. Of a very long one that is the first part and the end. */
function joinKeptOutput({ text, totalChars, dropped, full, fullCapped }: CollectedOutput, tailChars: number): string {
  if (!dropped) return text
  if (!fullCapped) return full
  const laterChars = totalChars - full.length
  if (laterChars <= tailChars) return full + text.slice(-laterChars)
  return `${full}\n[... ${laterChars - tailChars} characters were not kept ...]\n${text.slice(-tailChars)}`
}
