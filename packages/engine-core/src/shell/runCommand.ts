import { LONGEST_DELAY_MS, SecretMask, type AgentToolContext } from '@loomdesk/engine-shared'
import { CommandExitError, CommandTimeoutError, type CommandRuntime } from './command.ts'
import { LastLines } from './lastLines.ts'
import { createRollingCollector, type CollectedOutput, type RollingCollector } from './rollingCollector.ts'
import { runProcess, type ProcessRequest } from './runProcess.ts'
import { shortenOutput, type OutputStore } from './truncateOutput.ts'

const LEFT_PROCESSES_NOTICE =
  '[The command left processes running in the background. They were stopped. Start what has to go on with background_job.]'

const SECRET_MARKER = '[secret]'

export interface RunCommandOptions {
  context: AgentToolContext
  timeoutMs: number
  maxOutputChars: number
  combineOutput: boolean
  artifactStore?: OutputStore
  secrets?: CommandRuntime['secrets']
}

/** Runs a program and answers its output, cut to the length that a model is shown. */
export async function runCommand(request: ProcessRequest, options: RunCommandOptions): Promise<string> {
  const { context, timeoutMs, combineOutput, maxOutputChars, secrets = [] } = options
  const lastLines = context.showOutput && secrets.length === 0 ? new LastLines(context.showOutput) : undefined
  const collect = () => {
    // The end of an output whose middle is lost is as long as all that is shown.
    const collector = createRollingCollector(2 * maxOutputChars)
    return showWhileCollecting(secrets.length > 0 ? maskWhileCollecting(collector, secrets) : collector, lastLines)
  }
  const stdout = collect()
  const stderr = combineOutput ? stdout : collect()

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

/** Before anything is cut: nobody recognises half a secret. */
function maskWhileCollecting(collector: RollingCollector, secrets: readonly string[]): RollingCollector {
  const mask = new SecretMask(secrets, SECRET_MARKER)
  return {
    append: (output) => collector.append(mask.append(output)),
    snapshot() {
      collector.append(mask.end())
      return collector.snapshot()
    },
  }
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
  { context, maxOutputChars, artifactStore }: RunCommandOptions,
): Promise<string> {
  const texts = outputs.map((output) => joinKeptOutput(output, maxOutputChars))
  if (leftProcesses) texts.push(LEFT_PROCESSES_NOTICE)
  const text = texts.reduce(joinWithLineBreak)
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
