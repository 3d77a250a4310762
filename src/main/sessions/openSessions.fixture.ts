import { join } from 'node:path'
import type { TarvoCore } from '@loomdesk/engine-core/host'
import { withoutAttachedPictures } from '@loomdesk/engine-shared'
import type { EventEnvelope } from '@loomdesk/ipc'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { openApplication } from '../../../test/support/openApplication.ts'
import type { Logger } from '../platform/index.ts'
import { openBase } from '../service/index.ts'
import type { SessionModule } from './sessionModule.ts'

export interface RunOptions {
  /** Modules that take part in the life of the sessions beside the application's own. */
  modules?: readonly SessionModule[]
  now?(): number
}

export type OpenSessions = Awaited<ReturnType<typeof openSessions>>

/** One run of the application, with what tests of its sessions need. */
export async function openSessions(dataDir: string, { modules = [], now }: RunOptions = {}) {
  const base = openBase({ dataDir, homeDir: join(dataDir, '..', 'home', '.tarvo'), host: 'desktop', log, now })
  const events: EventEnvelope[] = []
  base.onEvent((event) => void events.push(event))
  const { world, invoke, close } = await openApplication(base, {
    openMore: () => Object.fromEntries(modules.map((sessionModule, index) => [`trial ${index}`, { sessionModule }])),
  })
  const { sessions, approvals: gate, providers, permissions } = world
  await sessions.startup.waitUntilReady()

  /** Waits until there have been so many of these events. */
  async function event(matches: (event: EventEnvelope) => boolean, times = 1): Promise<void> {
    while (events.filter(matches).length < times) {
      const { promise, resolve } = Promise.withResolvers<void>()
      const leave = base.onEvent(() => resolve())
      await promise
      leave()
    }
  }

  return {
    sessions,
    gate,
    providers,
    permissions,
    events,
    event,
    invoke,
    close,
    core: sessions.engine.engine as TarvoCore,
    /** The session has a name, so that no model is asked for one. */
    create: (projectPath: string, fields?: Partial<SessionSummary>) =>
      sessions.creation.createSession({
        projectPath,
        kind: 'session',
        environmentId: 'local',
        title: 'Trial',
        ...fields,
      }),
    /** Allows what an agent asks for, once it has asked so many times. Until then, its turn stands still. */
    async approve(times = 1): Promise<void> {
      await event(({ kind }) => kind === 'approval-requested', times)
      const request = events.findLast((event) => event.kind === 'approval-requested')
      if (!request) throw new Error('Nothing waits for an approval')
      const { sessionId, payload } = request
      await gate.approvals.resolve({ sessionId, approvalId: payload.approvalId, decision: 'allow' })
    },
    /** What people and agents said. */
    async readTexts(sessionId: string): Promise<string[]> {
      const messages = await sessions.transcripts.readMessages(sessionId)
      return messages.flatMap(({ content }) => {
        if (typeof content === 'string') return [content]
        return content.flatMap((block) => (block.type === 'text' ? [withoutAttachedPictures(block.text)] : []))
      })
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
