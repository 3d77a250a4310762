import { TarvoCore } from '@loomdesk/engine-core/host'
import { openTelemetry } from '@loomdesk/engine-core/telemetry'
import type { ApprovalGate } from '../approvals/index.ts'
import { type Logger, toEngineLogger } from '../platform/index.ts'

/** What the sessions ask of the engine. */
export type SessionEngine = Pick<
  TarvoCore,
  | 'compact'
  | 'delete'
  | 'executeExternalTool'
  | 'get'
  | 'hasTurn'
  | 'listDeferredTools'
  | 'listSessionTools'
  | 'loadDeferredTool'
  | 'pendingPrompts'
  | 'readMessages'
  | 'removeSessionTools'
  | 'replaceMessages'
  | 'send'
  | 'start'
  | 'startSubAgent'
  | 'stop'
  | 'subscribe'
  | 'takeNextPrompt'
  | 'updateMetadata'
  | 'updateSessionModel'
>

/** Stands for the engine, which comes up after the services that use it. */
export class EnginePort {
  #engine: SessionEngine | undefined

  connect(engine: SessionEngine): void {
    this.#engine = engine
  }

  get engine(): SessionEngine {
    if (!this.#engine) throw new Error('The agent engine has not started.')
    return this.#engine
  }
}

interface EngineNeeds {
  dataDir: string
  engine: EnginePort
  approvals: Pick<ApprovalGate, 'askQuestion' | 'askQuestions' | 'isToolCallAllowed' | 'requestToolApproval'>
  /** The manager of the sessions, whose requests wait for the engine. */
  sessions: { init(): void; failInitialization(error: unknown): void }
  log: Logger
}

/**
 * Starts the engine and hands it to the sessions. When it cannot start, requests fail with the reason, and this answers
 * nothing.
 */
export async function startEngine({
  dataDir,
  engine,
  approvals,
  sessions,
  log,
}: EngineNeeds): Promise<TarvoCore | undefined> {
  const { requestToolApproval, isToolCallAllowed, askQuestion, askQuestions } = approvals
  const logger = toEngineLogger(log)
  let core: TarvoCore | undefined
  try {
    core = await TarvoCore.create({
      dataDir,
      capabilities: { requestToolApproval, isToolCallAllowed, toolExecutors: { askQuestion, askQuestions } },
      clientName: 'loomdesk',
      logger,
      telemetry: openTelemetry({ dataDir, logger }),
    })
    engine.connect(core)
    sessions.init()
  } catch (error) {
    log.error({ err: error }, 'The agent engine could not start')
    sessions.failInitialization(error)
  }
  return core
}
