/*
 * Lets the automation service work through sessions of the engine. For each run a session is
 * started with the model that `connect` names, the prompt is sent as a turn, and the session is
 * stopped. What the turn has used and done is kept by session id between the prompt and the end,
 * because the end of the session is where it is handed over. A turn that does not complete becomes
 * an error whose class tells a stop and an unreached model from other failures.
 */
import {
  type AutomationRunContext,
  type AutomationRuntimeHandlers,
  AutomationStoppedError,
  AutomationUnreachedError,
  type AutomationWork,
  describeTriggerEvent,
  UNATTENDED_INSTRUCTIONS,
} from '../automations/index.ts'
import type { TarvoCore } from './tarvoCore.ts'
import type { SessionConfig, TurnResult } from './types.ts'

type StartRequest = Parameters<AutomationRuntimeHandlers['startSession']>[0]

interface Needs {
  core: Pick<TarvoCore, 'send' | 'start' | 'stop'>
  /** Names the model of a run, and how it is reached. */
  connect(
    request: StartRequest,
  ): Promise<Pick<SessionConfig, 'apiKey' | 'baseUrl' | 'knownModels' | 'modelId' | 'providerId'>>
}

/** A turn as programs and reports tell of it. */
export function toChatTurnResult({ text, usage, iterations, finishReason, toolCalls }: TurnResult) {
  // Picked field by field, so whatever else the usage of a turn holds stays out of the result.
  const { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens, totalCost } = usage
  return {
    text,
    usage: { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens, totalCost },
    inputTokens,
    outputTokens,
    iterations,
    finishReason,
    toolCalls: toolCalls.map(({ name, input, output, error, durationMs }) => ({
      name,
      input,
      output,
      error,
      durationMs,
    })),
  }
}

/** Has the engine's own sessions do the work of automations. The engine's capabilities decide about their tool calls. */
export function createAutomationHandlers({ core, connect }: Needs): AutomationRuntimeHandlers {
  const works = new Map<string, AutomationWork>()
  return {
    async startSession(request) {
      const { cwd, workspaceRoot, systemPrompt, mode, maxIterations, environmentId, source } = request
      const { sessionId } = await core.start({
        config: {
          ...(await connect(request)),
          cwd,
          workspaceRoot,
          systemPrompt,
          mode,
          ...(maxIterations !== undefined && { maxIterations }),
          enableTools: request.enableTools,
          enableSpawnAgent: request.enableSpawn,
          toolPolicies: request.toolPolicies,
          toolFamilies: [
            {
              identity: 'automation_tools',
              category: 'collaboration',
              tools: request.extraTools,
              isAlwaysLoaded: true,
            },
          ],
        },
        localRuntime: { configExtensions: request.configExtensions },
        interactive: true,
        environmentId,
        source,
      })
      return sessionId
    },
    async runPrompt(sessionId, prompt, { signal, triggerEvent }: AutomationRunContext) {
      const notes = [UNATTENDED_INSTRUCTIONS, ...(triggerEvent ? [describeTriggerEvent(triggerEvent)] : [])]
      const result = await core.send({ sessionId, prompt: [prompt, ...notes].join('\n\n'), signal })
      // Thrown before any work is noted, so `endSession` then answers with an empty object.
      if (!result) throw new Error('The session was busy.')
      const { text, finishReason, usage, iterations, toolCalls } = toChatTurnResult(result)
      // Noted before the outcome is looked at, so that a run that fails or is stopped still
      // accounts for its tokens and tool calls.
      works.set(sessionId, { usage, iterations, toolCalls })
      if (finishReason === 'completed') return text
      if (finishReason === 'aborted') throw new AutomationStoppedError('stopped by a person')
      // A connection that breaks after one tool call or one output token is an ordinary failure,
      // as the run may already have had effects.
      const hasDoneNothing = toolCalls.length === 0 && usage.outputTokens === 0
      if (result.error?.kind === 'connection' && hasDoneNothing) throw new AutomationUnreachedError(text)
      throw new Error(text)
    },
    async endSession(sessionId) {
      await core.stop(sessionId)
      const work = works.get(sessionId)
      // Without this the map would keep an entry for each run for as long as the process lives.
      works.delete(sessionId)
      return work ?? {}
    },
  }
}
