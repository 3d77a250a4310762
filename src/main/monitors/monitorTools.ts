/*
 * Offers the monitor service to an agent as four tools. Before a call runs, its declaration tells
 * from the raw input which effects and targets it has and whether it asks. The call itself passes
 * through `createMonitorTool`, which finds the root session and hands it to the service as the
 * owner.
 */
import { findFileTargets } from '@loomdesk/engine-core/access'
import type { SessionToolFamily } from '@loomdesk/engine-core/tool-index'
import { isLocalUrl } from '@loomdesk/engine-core/web'
import {
  type AgentTool,
  createTool,
  findRootSession,
  type ToolDeclaration,
  withoutNulls,
} from '@loomdesk/engine-shared'
import type { MonitorSource } from '@loomdesk/ipc/areas/monitor'
import { z } from 'zod'
import { MonitorSettings } from './monitorRecord.ts'
import type { MonitorService } from './monitorService.ts'

/** The tools with which an agent waits for something without asking again and again. */
export function createMonitorTools(
  monitors: MonitorService,
  getFolder: (sessionId: string) => string,
  sessionId: string,
): SessionToolFamily {
  return {
    identity: 'monitors',
    category: 'workspace',
    tools: [
      createMonitorTool({
        name: 'monitor_start',
        description:
          'Wait for a text without using your turn: end it, and you are woken with the matching lines. Watches the output of a background job, a file, a web address or a WebSocket. It reports once; monitor_restart lets it go on from there. You are also woken when it can no longer work.',
        inputSchema: MonitorSettings.extend({ sessionId: z.string().optional().describe('Always your own session.') }),
        declaration: declareStart(() => getFolder(sessionId)),
        timeoutMs: 30_000,
        // Comes back after the first look, whose signal ends after 5 seconds, well within the 30
        // above. A file that may not be read therefore fails this call and leaves no monitor
        // behind.
        run: (settings, owner) => monitors.start(owner, settings),
      }),
      createMonitorTool({
        name: 'monitor_list',
        description: 'List the monitors of this session, newest first.',
        inputSchema: z.strictObject({}),
        declaration: declareChange('read'),
        run: (_, owner) => monitors.list(owner),
      }),
      createMonitorTool({
        name: 'monitor_stop',
        description: 'Stop a monitor.',
        inputSchema: MonitorInput,
        declaration: declareChange('write'),
        run: ({ monitorId }, owner) => monitors.stop(monitorId, owner),
      }),
      createMonitorTool({
        name: 'monitor_restart',
        description: 'Let a monitor that has reported or stopped go on from where it was.',
        inputSchema: MonitorInput,
        declaration: declareChange('write'),
        // An active monitor is left unchanged, so a second call does no harm.
        run: ({ monitorId }, owner) => monitors.restart(monitorId, owner),
      }),
    ],
  }
}

const MonitorInput = z.strictObject({ monitorId: z.string().min(1) })

function declareStart(getFolder: () => string): ToolDeclaration {
  return {
    owner: 'application',
    // Only polled pages and WebSockets have a `url`. Input that does not parse counts as `read`.
    effects(input) {
      const source = readSource(input)
      return source && 'url' in source ? ['network'] : ['read']
    },
    // The folder is asked for only when the source is a file.
    targets(input) {
      const source = readSource(input)
      return source?.kind === 'file' ? findFileTargets(source, 'read', getFolder()) : []
    },
    // This machine and the network around it trust whoever can reach them.
    asks(input) {
      const source = readSource(input)
      return source && 'url' in source && isLocalUrl(new URL(source.url)) ? 'always' : undefined
    },
  }
}

/**
 * The input has not been validated yet. An agent may write `intervalMs: null` for what it leaves
 * out, which would fail the schema and hide the source, so nulls are taken out first.
 */
function readSource(input: unknown): MonitorSource | undefined {
  return MonitorSettings.safeParse(withoutNulls(input)).data?.source
}

function declareChange(effect: 'read' | 'write'): ToolDeclaration {
  return { owner: 'application', effects: [effect], targets: () => [] }
}

interface MonitorTool<Input extends z.ZodType> {
  name: string
  description: string
  inputSchema: Input
  declaration: ToolDeclaration
  timeoutMs?: number
  /** A sub-agent's monitor belongs to its chat, where the person sees it. */
  run(input: z.output<Input>, owner: string): unknown
}

/**
 * Nothing is retried, since each `monitor_start` that succeeds stores a further monitor under a
 * new id.
 */
function createMonitorTool<Input extends z.ZodType>({ run, ...tool }: MonitorTool<Input>): AgentTool {
  return createTool({
    ...tool,
    maxRetries: 0,
    // All four tools use the same owner, so a sub-agent can also list, stop and restart the
    // monitors of its chat.
    execute: (input, { sessionId }) => run(input, findRootSession(sessionId)),
  })
}
