import { execFile } from 'node:child_process'
import type { HookCallback } from '@anthropic-ai/claude-agent-sdk'
import { isRecord, parseJson } from '@loomdesk/engine-shared'
import { getCliEnvironment, resolveCliPath } from '../platform/index.ts'
import type { JudgeOutsideCall } from './outsideToolCalls.ts'

export interface OutsideTurn {
  sessionId: string
  folder: string
  text: string
  judge: JudgeOutsideCall
  signal?: AbortSignal | undefined
}

const AUTH_STATUS_MS = 10_000

/** Makes a message the next turn of a Claude Code session at rest. Answers its last words. */
export async function runClaudeTurn({ sessionId, folder, text, judge, signal }: OutsideTurn): Promise<string> {
  const program = resolveCliPath('claude')
  if (program === undefined) throw new Error('Claude Code CLI is not installed.')
  const [{ query }, env] = await Promise.all([import('@anthropic-ai/claude-agent-sdk'), findLogin(program, signal)])
  const abortController = new AbortController()
  const abort = () => abortController.abort(signal?.reason)
  signal?.throwIfAborted()
  signal?.addEventListener('abort', abort)
  let refusal: string | undefined
  try {
    const turn = query({
      prompt: text,
      options: {
        resume: sessionId,
        cwd: folder,
        pathToClaudeCodeExecutable: program,
        env,
        abortController,
        systemPrompt: { type: 'preset', preset: 'claude_code' },
        // Those of the project come with a clone, and could run hooks and allow commands.
        settingSources: ['user'],
        permissionMode: 'default',
        hooks: { PreToolUse: [{ hooks: [askAboutEachCall] }] },
        // There is nobody to answer questions.
        disallowedTools: ['AskUserQuestion'],
        async canUseTool(tool, input, { toolUseID }) {
          const message = await judge({ tool, input, folder })
          if (message === undefined) return { behavior: 'allow', updatedInput: input, toolUseID }
          refusal ??= message
          return { behavior: 'deny', message, interrupt: true, toolUseID }
        },
      },
    })
    for await (const message of turn) {
      if (message.type !== 'result') continue
      if (message.subtype === 'success' && !message.is_error) return message.result
      const reason = message.subtype === 'success' ? message.result : message.errors.join('\n')
      throw new Error(refusal ?? (reason || 'Claude Code has ended the turn without an answer.'))
    }
    throw new Error('Claude Code has ended without an answer.')
  } catch (error) {
    signal?.throwIfAborted()
    throw error
  } finally {
    signal?.removeEventListener('abort', abort)
  }
}

/** Without this hook, the calls that the person allows in the other program's own settings would run unasked here. */
const askAboutEachCall: HookCallback = async () => ({
  hookSpecificOutput: { hookEventName: 'PreToolUse', permissionDecision: 'ask' },
})

/** Finds the environment for a turn. A key in it would be charged in place of the person's subscription. */
async function findLogin(program: string, signal: AbortSignal | undefined): Promise<NodeJS.ProcessEnv> {
  const env = getCliEnvironment()
  if (!env.ANTHROPIC_API_KEY) return env
  const { ANTHROPIC_API_KEY: _, ...withoutKey } = env
  const output = await new Promise<string>((resolve) => {
    const options = { env: withoutKey, timeout: AUTH_STATUS_MS, windowsHide: true, signal }
    // It ends with a failure when nobody is signed in, and says so all the same.
    execFile(program, ['auth', 'status'], options, (_error, stdout) => resolve(stdout))
  })
  const status = parseJson(output)
  return isRecord(status) && status.loggedIn === true ? withoutKey : env
}
