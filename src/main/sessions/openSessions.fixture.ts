import { join } from 'node:path'
import type { TarvoCore } from '@loomdesk/engine-core'
import type { EventEnvelope } from '@loomdesk/ipc'
import type { ModelOption } from '@loomdesk/ipc/areas/provider'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { openApprovals } from '../approvals/index.ts'
import { Confirmations } from '../confirmations/index.ts'
import { FolderStore } from '../folders/index.ts'
import type { Logger } from '../platform/index.ts'
import { openBase } from '../service/index.ts'
import { openSessions as openService } from './openSessions.ts'
import type { SessionServices } from './sessionServices.ts'

export interface OpenSessionsOptions {
  dataDir: string
  /** Of the pretend model server. */
  modelUrl: string
  services?: Partial<Omit<SessionServices, 'approvals' | 'providers'>> & {
    providers?: Partial<SessionServices['providers']>
  }
}

export type OpenSessions = Awaited<ReturnType<typeof openSessions>>

/** The sessions of one run of the application: with the real engine and the real approvals, and one pretend provider. */
export async function openSessions(options: OpenSessionsOptions) {
  const { service, sessions, gate, approvals, ...run } = assembleSessions(options)
  service.startEngine(options.services?.modules ?? [])
  await sessions.startup.waitUntilReady()

  return {
    ...run,
    sessions,
    gate,
    core: sessions.engine.engine as TarvoCore,
    create: (projectPath: string, fields?: Partial<SessionSummary>) =>
      sessions.creation.createSession({ projectPath, kind: 'session', environmentId: 'local', ...fields }),
    /** Allows what an agent asks for, once it has asked so many times. Until then, its turn stands still. */
    async approve(times = 1): Promise<void> {
      await run.event(({ kind }) => kind === 'approval-requested', times)
      const request = run.events.findLast((event) => event.kind === 'approval-requested')
      if (!request) throw new Error('Nothing waits for an approval')
      const { sessionId, payload } = request
      await gate.approvals.resolve({ sessionId, approvalId: payload.approvalId, decision: 'allow' })
    },
    /** What people and agents said. */
    async readTexts(sessionId: string): Promise<string[]> {
      const messages = await sessions.transcripts.readMessages(sessionId)
      return messages.flatMap(({ content }) => {
        if (typeof content === 'string') return [content]
        return content.flatMap((block) => (block.type === 'text' ? [block.text] : []))
      })
    },
    async close(): Promise<void> {
      await service.dispose()
      await gate.dispose()
      approvals.dispose()
    },
  }
}

/** The same before there is an engine. */
export function assembleSessions({ dataDir, modelUrl, services }: OpenSessionsOptions) {
  const base = openBase({ dataDir, homeDir: join(dataDir, '..', 'home', '.tarvo'), host: 'desktop', log })
  const events: EventEnvelope[] = []
  base.onEvent((event) => void events.push(event))
  const provider = { apiKey: 'sk-pretend', models: ['pretend-large', 'pretend-small'] }
  const providers: SessionServices['providers'] = {
    listProviders: () => [],
    getProviderRecord: (id) => ({
      id,
      type: 'openai-compatible',
      name: 'Pretend',
      authMode: 'api-key',
      alias: 'pretend',
    }),
    listModelOptions: () =>
      provider.models.map((modelId): ModelOption => {
        return { providerId: 'account', providerName: 'Pretend', alias: 'pretend', modelId, label: modelId }
      }),
    connect: ({ modelId, contextWindow }) => ({
      providerId: 'openai-compatible',
      modelId,
      baseUrl: modelUrl,
      apiKey: provider.apiKey,
      knownModels: allProviders.describeModel({ providerId: 'account', modelId, contextWindow }),
      accountId: 'account',
      capabilities: [],
    }),
    getServiceId: () => 'openai-compatible',
    describeModel: ({ modelId, contextWindow }) => ({
      [modelId]: { id: modelId, contextWindow, pricing: { input: 1, output: 1 } },
    }),
    resolveContextWindow: ({ contextWindow }) => contextWindow,
    resolveModelReasoning: () => ({ effortLevels: ['low', 'high'], canDisableThinking: false }),
    resolveModelCapabilities: () => ({ known: false, capabilities: [] }),
  }

  const allProviders = { ...providers, ...services?.providers }
  const approvals = openApprovals({
    ...base,
    confirmations: new Confirmations(base),
    sessions: {
      getSession: (sessionId) => sessions.store.rawRecord(sessionId),
      setPendingApproval: (sessionId, pending) => sessions.changes.setPendingApproval(sessionId, pending),
      answerInstead: (request) => sessions.answerInstead(request),
    },
  })
  const { gate } = approvals
  const service = openService({
    ...base,
    approvals: gate,
    folders: new FolderStore(base),
    ...services,
    providers: allProviders,
  })
  const sessions = service.manager

  return {
    service,
    sessions,
    gate,
    approvals,
    provider,
    events,
    /** Waits until there have been so many of these events. */
    async event(matches: (event: EventEnvelope) => boolean, times = 1): Promise<void> {
      while (events.filter(matches).length < times) {
        const { promise, resolve } = Promise.withResolvers<void>()
        const leave = base.onEvent(() => resolve())
        await promise
        leave()
      }
    },
  }
}

/** An answer of the model that needs an approval in the mode "ask". */
export const HARMLESS_COMMAND = { call: 'run_commands', input: { commands: ['true'] } }

/** Tells the end of a turn. */
export function isTurnEnd({ kind, payload }: EventEnvelope): boolean {
  return kind === 'session-turn' && payload.messageCount > 0
}

const log: Logger = {
  debug() {},
  info() {},
  warn() {},
  error: (context, message) => console.error(message, context),
  isLevelEnabled: () => true,
}
