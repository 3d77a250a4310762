/*
 * Puts together what fills the context of a session's agent, as a list of inputs and a set of
 * figures for the provider. The inputs are the last request, the tools and the project notes; the
 * figures come from the observed usage and the session's turn log. Where something was not
 * measured, it is marked unavailable or left out, so that a reader does not take it for zero.
 */
import { type ContextInput, type ToolDescription } from '@loomdesk/engine-shared'
import type { ContextProvider, ContextUsageObservation } from '@loomdesk/ipc/areas/diagnostics'
import type { TurnStamp } from '@loomdesk/ipc/areas/session'
import type { ProviderStore } from '../providers/index.ts'
import type { SessionManager } from '../sessions/index.ts'

export interface ContextSources {
  sessions: Pick<SessionManager, 'engine' | 'engines' | 'resolveFolder' | 'store' | 'turnLog'>
  providers: Pick<ProviderStore, 'resolveContextWindow'>
  /** The notes of a session's project, as its agent gets them. */
  readProjectNotes(sessionId: string): Promise<string>
}

/** What the agent of a session reads with each request. What cannot be seen is said to be so, never guessed. */
export async function getDiagnosticContext(
  { sessions, providers, readProjectNotes }: ContextSources,
  sessionId: string,
  usage: ContextUsageObservation,
): Promise<{ inputs: ContextInput[]; provider: ContextProvider }> {
  // The ids may be missing, in which case no context window is resolved below.
  const { providerId, modelId, contextWindow } = sessions.store.requireRecord(sessionId)
  const notes = await readProjectNotes(sessionId)
  return {
    inputs: [
      describeActiveTurn(usage),
      await describeTools(sessions, sessionId),
      {
        kind: 'individualMemory',
        text: notes,
        items: notes === '' ? [] : [{ name: 'project-memory', status: 'available' }],
      },
    ],
    provider: {
      providerId,
      modelId,
      contextWindowTokens:
        providerId && modelId ? providers.resolveContextWindow({ providerId, modelId, contextWindow }) : undefined,
      ...(usage.status !== 'unavailable' && { inputTokens: usage.inputTokens }),
      ...sumTurns(sessions.turnLog.read(sessionId)),
      uncertainty: uncertainties[usage.status],
    },
  }
}

/**
 * One table serves both the active turn and the provider, so the two cannot disagree on the same
 * usage.
 */
const uncertainties = { observed: 'none', estimated: 'medium', unavailable: 'high' } as const

/** The whole of the last request, so the others are a part of it. */
function describeActiveTurn(usage: ContextUsageObservation): ContextInput {
  const turn = { kind: 'activeTurn', uncertainty: uncertainties[usage.status] }
  if (usage.status === 'unavailable') return { ...turn, items: [{ name: 'context-usage', status: 'unavailable' }] }
  const { inputTokens } = usage
  // Since this input holds the others, the total does not add them again: 321 input tokens stay
  // 321 in all, even with tools loaded. Only an observed figure is given as reported as well.
  return {
    ...turn,
    holdsOthers: true,
    estimatedTokens: inputTokens,
    ...(usage.status === 'observed' && { reportedTokens: inputTokens }),
  }
}

async function describeTools(
  { engine, engines }: ContextSources['sessions'],
  sessionId: string,
): Promise<ContextInput> {
  // An empty list would read as an agent without tools, so two named entries say that the lists
  // could not be seen.
  if (!engines.isStarted(sessionId)) {
    const unavailable = { status: 'unavailable', reason: 'engine capability is not exposed' }
    const items = ['runtime-tools', 'deferred-tools'].map((name) => ({ name, ...unavailable }))
    return { kind: 'tools', uncertainty: 'high', items }
  }
  const [tools, deferred] = await Promise.all([
    engine.engine.listSessionTools(sessionId),
    engine.engine.listDeferredTools(sessionId),
  ])
  // Only loaded tools add to the text that is measured. Deferred ones are listed by name and add
  // nothing to it.
  return {
    kind: 'tools',
    text: tools.map(writeTool).join(''),
    items: [
      ...tools.map(({ name }) => ({ name, status: 'loaded' })),
      ...deferred.map(({ name }) => ({ name, status: 'deferred' })),
    ],
  }
}

const writeTool = ({ name, description, inputSchema }: ToolDescription) =>
  JSON.stringify({ name, description, inputSchema })

/** Adds up the turns. Each figure counts those that have it. */
function sumTurns(turns: readonly TurnStamp[]) {
  // A turn without the figure is skipped, while a zero counts. Costs of 0.02, undefined and 0 give
  // 0.02; if no turn has a cost, the answer is undefined, not 0.
  const sum = (field: 'cacheReadTokens' | 'cacheWriteTokens' | 'costUsd' | 'tokensIn' | 'tokensOut', of = turns) => {
    const known = of.flatMap((turn) => turn[field] ?? [])
    return known.length > 0 ? known.reduce((total, value) => total + value, 0) : undefined
  }
  // The line break keeps pairs apart that would look alike when joined, such as "ab" with "c" and
  // "a" with "bc".
  const sources = Map.groupBy(turns, ({ provider, model }) => `${provider}\n${model}`)
  return {
    outputTokens: sum('tokensOut'),
    cacheReadTokens: sum('cacheReadTokens'),
    cacheWriteTokens: sum('cacheWriteTokens'),
    costUsd: sum('costUsd'),
    usageBySource: [...sources.values()].map((of) => {
      // A group exists only once a turn has fallen into it, so the first entry is there.
      const { provider, model } = of[0]!
      // Input tokens fall back to 0 for a source without any, but an unknown cost stays undefined.
      return { provider, model, inputTokens: sum('tokensIn', of) ?? 0, costUsd: sum('costUsd', of) }
    }),
  }
}
