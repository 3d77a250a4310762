/*
 * Builds the configuration of a session's engine and replaces a running engine by a fresh one.
 * `startAnew` restores the loaded tools, has `buildConfig` assemble the settings, stops the old
 * engine, reads the conversation and starts the new engine with both. Whatever waits is handled by
 * the caller's `goOn`, which runs once the engine is up. The abort signal is checked between these
 * steps, so a stop by the person takes hold in the middle of a start.
 */
import { resumeConversation } from '@loomdesk/engine-core/extensions/continuity'
import { readBranch } from '@loomdesk/engine-core/git'
import type { SessionConfig } from '@loomdesk/engine-core/host'
import type { ProviderMessage } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import { ALWAYS_ASK_TOOL_POLICIES } from '../approvals/index.ts'
import { resolveExecutorOptions } from './executorOptions.ts'
import { refusalMarks } from './refusalMarks.ts'
import type { SessionActivity } from './sessionActivity.ts'
import type { SessionEngines } from './sessionEngines.ts'
import { type SessionRecord, toEngineMode } from './sessionRecord.ts'
import type { SessionServices } from './sessionServices.ts'
import type { SessionStore } from './sessionStore.ts'
import type { SubjectTools } from './subjectTools.ts'
import { buildSystemPrompt } from './systemPrompt.ts'
import { keepTurnOpen, readTurnNotes } from './turnParticipants.ts'
import { getText } from './texts.ts'
import { answerUnansweredToolCalls, transcriptNeedsRepair, unansweredToolCalls } from './transcriptSanitize.ts'

interface Needs extends Pick<SessionServices, 'approvals' | 'config' | 'engine' | 'log' | 'modules' | 'providers'> {
  activity: SessionActivity
  store: SessionStore
  subjectTools: SubjectTools
}

interface StartNeeds extends Needs {
  engines: SessionEngines
}

/**
 * Lets the engine take the session up, wherever its conversation stands, and go on with it. What waits goes on waiting. Call
 * it inside of `access.change`.
 */
export async function startAnew(
  needs: StartNeeds,
  sessionId: string,
  stopped: AbortSignal,
  goOn?: (conversation: readonly ProviderMessage[]) => Promise<void>,
): Promise<void> {
  const { engines, store } = needs
  // Taken before the record and before the first await, so that `start` gets a revision no newer
  // than the record behind the configuration.
  const revision = engines.getRevision(sessionId)
  const record = store.requireRecord(sessionId)
  const { environmentId } = record
  const loadedTools = await needs.subjectTools.restore(sessionId)
  // `loadedTools` is spread in last and wins over a value that a module may have set.
  const config = { ...(await buildConfig(needs, record)), loadedTools }
  // Up to here the old engine is untouched: a stop, a missing model or a failing module leaves it
  // as it was.
  stopped.throwIfAborted()
  await engines.stop(sessionId, 'starting the session anew', { willRestart: true })
  try {
    // Until now, its agent may have written to the conversation.
    const initialMessages = await readStartMessages(needs, sessionId, config, stopped)
    // Reading and resuming the conversation can take a while. A stop in that time ends here,
    // before an engine is started.
    stopped.throwIfAborted()
    await engines.start(sessionId, { config, environmentId, initialMessages, interactive: true }, revision)
    // A stop during the start finds the engine already up. Throwing inside of the `try` leads to
    // the `catch`, which takes it down again.
    stopped.throwIfAborted()
    await goOn?.(initialMessages)
  } catch (error) {
    // Also reached when `goOn` fails, so a caller that gets an error is not left with a
    // half-started engine.
    await engines.stop(sessionId, 'giving up its start')
    throw error
  }
}

/** Builds the configuration with which the engine runs a session, anew for each start and each change of model. */
export async function buildConfig(needs: Needs, record: SessionRecord): Promise<SessionConfig> {
  const { id: sessionId, workspaceRoot, mode, thinking, reasoningEffort, fastMode } = record
  const { providerId, modelId, contextWindow } = record
  if (!providerId || !modelId) {
    throw localizedError('Choose a model for this session first.', 'sessionRefusal.chooseModel')
  }
  // `capabilities` is split off so that it does not end up in the configuration with the
  // connection. It is needed below for the image support alone.
  const { capabilities, ...connection } = needs.providers.connect({ providerId, modelId, contextWindow })
  const model = `${modelId} (${connection.providerId})`
  let config: SessionConfig = {
    sessionId,
    ...connection,
    thinking,
    reasoningEffort,
    fastMode,
    cwd: workspaceRoot,
    mode: toEngineMode(mode),
    // Looks into the store at each call, so a change of mode counts without a new engine. The mode
    // from the time of building serves when the record is gone.
    readMode: () => needs.store.get(sessionId)?.mode ?? mode,
    systemPrompt: buildSystemPrompt({
      os: process.platform,
      cwd: workspaceRoot,
      originals: needs.approvals.listOriginals(sessionId),
      gitBranch: await readBranch(workspaceRoot),
      model,
    }),
    toolPolicies: ALWAYS_ASK_TOOL_POLICIES,
    compaction: { enabled: true },
    ...needs.subjectTools.describe(sessionId),
    readNotes: (isFromPerson) => readTurnNotes(needs, sessionId, isFromPerson),
    keepTurnOpen: (signal) => keepTurnOpen(needs, sessionId, signal),
    // While the session needs a new engine, the present one is told to leave waiting prompts
    // alone. They are for the engine that `startAnew` brings up.
    takesNextPrompt: () => !needs.activity.needsNewEngine(sessionId),
    toolContextMetadata: { modelSupportsImages: capabilities.includes('images'), origin: record.origin },
    // Asked at each call, so that a folder opened in the middle of a turn counts at once.
    executorOptions: resolveExecutorOptions({ scope: () => needs.approvals.buildSessionScope(sessionId) }),
    extensions: [refusalMarks],
  }
  // Modules run one after the other, each on the configuration that the previous one left. One
  // that answers nothing keeps it as it is. Extensions are appended, so with two modules adding a
  // and b the list ends in a, b.
  for (const module of needs.modules) {
    config = (await module.extendConfig?.(sessionId, config)) ?? config
    const added = module.extensions?.(sessionId) ?? []
    config = { ...config, extensions: [...(config.extensions ?? []), ...added] }
  }
  return config
}

/** The conversation with which the engine begins: one that providers accept, from its last summary on. */
async function readStartMessages(
  { config, engine, log }: Pick<Needs, 'config' | 'engine' | 'log'>,
  sessionId: string,
  { compaction }: SessionConfig,
  stopped: AbortSignal,
): Promise<ProviderMessage[]> {
  const messages = await engine.engine.readMessages(sessionId)
  // This check decides about the warning alone. The repair below runs either way.
  if (transcriptNeedsRepair(messages)) {
    const unanswered = unansweredToolCalls(messages).length
    log.warn(
      { sessionId, unanswered },
      'transcript roto (llamadas sin respuesta o respuestas sin nombre): se repara para poder seguir',
    )
  }
  const repaired = answerUnansweredToolCalls(messages, getText(config, 'interruptedTool'))
  // `buildConfig` itself sets no `continuity`, so it is undefined here unless the tools'
  // description or a module has supplied one.
  return resumeConversation(repaired, compaction?.continuity, stopped)
}
