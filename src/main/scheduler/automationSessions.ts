import { stat } from 'node:fs/promises'
import {
  type AutomationRunContext,
  type AutomationRuntimeHandlers,
  AutomationStoppedError,
  AutomationUnreachedError,
  type AutomationWork,
  buildNotesSystemPromptSection,
  type CronExtensionKind,
  describeTriggerEvent,
  type RunToolCall,
  UNATTENDED_INSTRUCTIONS,
} from '@loomdesk/engine-core/automations'
import type { SessionConfig } from '@loomdesk/engine-core/host'
import {
  type AccumulatedUsage,
  addUsage,
  DEFAULT_AUTOMATION_TOOLS,
  findRootSession,
  type SessionStreamEvent,
  type UsageReport,
  withoutUndefined,
  type WorkflowLink,
} from '@loomdesk/engine-shared'
import { allowedCommands, deniedCommands } from '@loomdesk/ipc/areas/permission'
import { createAutomationApproval } from '../approvals/index.ts'
import { readTurnCost } from '../providers/index.ts'
import type { World } from '../world/index.ts'
import { describeFolder, type SessionManager, type SessionModule } from '../sessions/index.ts'
import type { openWorkflows } from '../workflows/index.ts'

interface Needs extends Pick<World, 'approvals' | 'config' | 'log' | 'providers'> {
  sessions: SessionManager
  workflows: Pick<ReturnType<typeof openWorkflows>, 'runner'>
}

type StartRequest = Parameters<AutomationRuntimeHandlers['startSession']>[0]

/** A run that has a session. */
interface RunAtWork {
  context: AutomationRunContext
  /** The folder where the run works: the project, or one in it. */
  cwd: string
  /** The only tools that its agent has. */
  tools: readonly string[]
  configExtensions: StartRequest['configExtensions']
  toolCalls: RunToolCall[]
  iterations: number
  /** What the run has used, without a cost where a plan pays, or nobody knows the price. */
  usage: AccumulatedUsage
  /** A person has changed files of its conversation, which becomes theirs once nobody has to answer for them any more. */
  isToBeKept?: boolean
}

/** The newest conversations of an automation stay. The others go, also while their runs stand in the history. */
const KEPT_CONVERSATIONS = 50

/**
 * The tools with which a run leaves files and findings among its results. They change nothing in the project, so every
 * agent has them.
 */
const RESULT_TOOLS = ['create_artifact', 'deliver_file', 'report_findings']

/** What an automation can do without, by the name of what brings it. No list of tools can name those of MCP servers. */
const EXTENSION_KINDS: Readonly<Record<string, CronExtensionKind>> = {
  'tarvo-hooks': 'hooks',
  'tarvo-user-rules': 'rules',
  'tarvo-user-skills': 'skills',
}

const NOBODY_ANSWERS =
  'Nobody answers: this automation runs unattended. Decide yourself, and say in your report what you have assumed.'

/** Has agents work for automations, each run in a session of its own. Nobody is asked about what they do: rules decide. */
export class AutomationSessions implements AutomationRuntimeHandlers {
  readonly #needs: Needs
  readonly #atWork = new Map<string, RunAtWork>()
  readonly #approve: ReturnType<typeof createAutomationApproval>
  readonly sessionModule: SessionModule

  constructor(needs: Needs) {
    const { approvals, config } = needs
    this.#needs = needs
    this.#approve = createAutomationApproval({
      resolveTicket: (sessionId) => this.#resolveTicket(sessionId),
      buildScope: (sessionId) => approvals.buildSessionScope(sessionId),
      readCommandRules: () => ({ allow: config.get(allowedCommands), deny: config.get(deniedCommands) }),
    })
    this.sessionModule = {
      extendConfig: (sessionId, sessionConfig) => this.#extendConfig(sessionId, sessionConfig),
      readNotes: (sessionId) => this.#readNotes(sessionId),
      answerInstead: (request, call) => {
        if (!this.#isUnattended(request.sessionId)) return undefined
        return call ? this.#approve(call) : { refusal: NOBODY_ANSWERS }
      },
      // Whoever writes into the conversation of a run has something to do with it, and finds it among their own from now on.
      aroundSend: ({ sessionId, label }, deliver) => {
        if (label === undefined) this.#handOver(sessionId)
        return deliver()
      },
      onEngineEvent: (sessionId, event) => {
        const run = this.#atWork.get(sessionId)
        if (run && event.type === 'agent_event') this.#followAgent(sessionId, run, event.payload.event)
      },
      onUse: (sessionId, { tokensIn: inputTokens, tokensOut: outputTokens, costUsd, ...cached }, turns) => {
        const run = this.#atWork.get(sessionId)
        // The end of each turn has told it already.
        if (run && turns === 0) addUse(run, { ...cached, inputTokens, outputTokens }, costUsd)
      },
    }
  }

  async startSession(request: StartRequest, context: AutomationRunContext): Promise<string> {
    const { workspaceRoot, cwd, environmentId, provider, model, mode, configExtensions } = request
    const { creation, startup } = this.#needs.sessions
    const { run, spec } = context
    await startup.waitUntilReady()
    await requireFolder(cwd)
    const draft = creation.draft({
      projectPath: workspaceRoot,
      kind: 'session',
      environmentId,
      ...(provider && model && { providerId: provider, modelId: model }),
      // In the mode "yolo", nobody would look at its calls.
      mode: mode === 'plan' ? 'plan' : 'ask',
      title: spec.title,
      startedBy: 'automation',
    })
    const marks = { automationRun: { scheduleId: spec.externalId, runId: run.runId } }
    creation.add({ ...draft, marks })
    const equipment = { tools: listTools(spec, request), configExtensions }
    const usage = { inputTokens: 0, outputTokens: 0 }
    this.#atWork.set(draft.id, { context, cwd, ...equipment, toolCalls: [], iterations: 0, usage })
    return draft.id
  }

  async runPrompt(sessionId: string, prompt: string, { spec, signal }: AutomationRunContext): Promise<string> {
    const opening = { prompt, label: 'automationRun.opening', labelValues: { name: spec.title } }
    const { end, failure, text, tokensOut } = await this.#needs.sessions.delivery.runTurn(sessionId, opening, signal)
    const run = this.#atWork.get(sessionId)
    if (end === 'done') return text
    if (end === 'stopped') throw new AutomationStoppedError('stopped by a person')
    const hasDoneNothing = tokensOut === 0 && run?.toolCalls.length === 0
    if (failure?.kind === 'connection' && hasDoneNothing) throw new AutomationUnreachedError(text)
    throw new Error(text || 'The agent has not come to its end.')
  }

  async runWorkflow(workflow: WorkflowLink, sessionId: string, { signal }: AutomationRunContext): Promise<string> {
    const { runner } = this.#needs.workflows
    const { runId, end } = runner.begin({ ...workflow, sessionId })
    const stop = () => runner.stop(runId)
    signal.addEventListener('abort', stop, { once: true })
    if (signal.aborted) stop()
    const { status, pausedBy, error = '', message = '', steps = [] } = await end
    signal.removeEventListener('abort', stop)
    if (status === 'passed') return message
    if (status === 'cancelled' || pausedBy === 'stop' || pausedBy === 'pause') {
      throw new AutomationStoppedError('stopped by a person')
    }
    throw steps.length === 0 && pausedBy === 'failure' ? new AutomationUnreachedError(error) : new Error(error)
  }

  async endSession(sessionId: string): Promise<AutomationWork> {
    const { sessions } = this.#needs
    const run = this.#atWork.get(sessionId)
    // A turn that a person has begun there goes on.
    if (this.#isUnattended(sessionId) && !sessions.startup.isEnding) await sessions.endings.stop(sessionId)
    this.#atWork.delete(sessionId)
    if (!run) return {}
    if (run.isToBeKept) this.#handOver(sessionId)
    const { toolCalls, iterations, usage } = run
    return { toolCalls, iterations, usage }
  }

  /** A person has changed documents or artifacts of a conversation. If it is that of a run, it stays with them. */
  keepConversation(sessionId: string): void {
    const run = this.#atWork.get(sessionId)
    if (run) run.isToBeKept = true
    else this.#handOver(sessionId)
  }

  /** Deletes the conversations that nobody will look for: those of runs that are gone, and all but the newest of an automation. */
  async removeConversations({
    scheduleId,
    runIds = [],
  }: {
    scheduleId?: string
    runIds?: readonly string[]
  }): Promise<void> {
    const { sessions, log } = this.#needs
    const ofRuns = sessions.store.records().filter(({ marks }) => marks?.automationRun)
    const older = ofRuns
      .filter(({ marks }) => marks?.automationRun?.scheduleId === scheduleId)
      .toSorted((a, b) => b.updatedAt - a.updatedAt)
      .slice(KEPT_CONVERSATIONS)
    const orphaned = ofRuns.filter(({ marks }) => runIds.includes(marks?.automationRun?.runId ?? ''))
    for (const record of new Set([...older, ...orphaned])) {
      if (sessions.activity.isWorking(record)) continue
      await sessions.endings
        .deleteSession(record.id)
        .catch((err: unknown) =>
          log.warn({ err, sessionId: record.id }, 'The conversation of a run could not be deleted'),
        )
    }
  }

  #followAgent(sessionId: string, run: RunAtWork, event: SessionStreamEvent): void {
    if (event.type === 'content_end' && event.contentType === 'tool') {
      const { toolName: name, durationMs, error } = event
      run.toolCalls.push({ name, durationMs, error })
    }
    if (event.type !== 'done') return
    const { providers, sessions } = this.#needs
    const { providerId = '' } = sessions.store.rawRecord(sessionId) ?? {}
    run.iterations += event.iterations
    addUse(run, event.usage, readTurnCost(providers.getServiceId(providerId), event.usage))
  }

  /** Whether an automation works in the session, and no person. */
  #isUnattended(sessionId: string): boolean {
    return this.#needs.sessions.store.rawRecord(sessionId)?.marks?.automationRun !== undefined
  }

  #handOver(sessionId: string): void {
    const { changes, store } = this.#needs.sessions
    const { automationRun, ...marks } = store.rawRecord(sessionId)?.marks ?? {}
    if (automationRun) changes.set(sessionId, { marks })
  }

  #resolveTicket(askedBy: string) {
    const run = this.#atWork.get(findRootSession(askedBy))
    if (!run) return undefined
    const { externalId: scheduleId, workspaceRoot } = run.context.spec
    return {
      scheduleId,
      cwd: run.cwd,
      ...(workspaceRoot !== undefined && { projectPath: workspaceRoot }),
      tools: run.tools,
    }
  }

  #extendConfig(sessionId: string, config: SessionConfig): SessionConfig {
    const run = this.#atWork.get(sessionId)
    if (!run) return config
    const { maxIterations, notesDirectory, systemPrompt: ownPrompt } = run.context.spec
    const { cwd, tools, configExtensions } = run
    const base = ownPrompt?.trim() ? `${ownPrompt.trim()}\n\n${describeFolder({ cwd })}` : config.systemPrompt
    const systemPrompt = [base, buildNotesSystemPromptSection(notesDirectory)].filter(Boolean).join('\n\n')
    const allowed = new Set([...tools, 'tool_search'])
    return {
      ...config,
      cwd,
      workspaceRoot: config.cwd,
      enableTools: tools.length > 0,
      extensions: (config.extensions ?? []).filter(({ name }) => {
        const kind = EXTENSION_KINDS[name]
        return !kind || configExtensions.includes(kind)
      }),
      systemPrompt,
      ...(maxIterations !== undefined && { maxIterations }),
      limitTools: (offered) => (config.limitTools?.(offered) ?? offered).filter(({ name }) => allowed.has(name)),
    }
  }

  #readNotes(sessionId: string) {
    const run = this.#atWork.get(sessionId)
    if (!run || !this.#isUnattended(sessionId)) return undefined
    const { triggerEvent } = run.context
    return {
      text: [UNATTENDED_INSTRUCTIONS, triggerEvent && describeTriggerEvent(triggerEvent)].filter(Boolean).join('\n\n'),
    }
  }
}

/** What the person has agreed to, or sees where they have chosen nothing. */
function listTools({ tools }: AutomationRunContext['spec'], { enableTools }: StartRequest): readonly string[] {
  if (!enableTools) return []
  return [...(tools?.length ? tools : DEFAULT_AUTOMATION_TOOLS), ...RESULT_TOOLS]
}

function addUse(
  run: RunAtWork,
  { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens }: UsageReport,
  totalCost: number | undefined,
): void {
  const report = { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens, totalCost }
  run.usage = addUsage(run.usage, withoutUndefined<UsageReport>(report))
}

async function requireFolder(path: string): Promise<void> {
  const isFolder = await stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  )
  if (!isFolder) throw new Error(`The folder ${path} is not there.`)
}
