/*
 * Collects what is known about one tool in one session as a set of stages, each passed, blocked or
 * unknown, and lets diagnoseToolCall turn them into a report. The engine's tool lists tell about
 * routing and execution, while the caller brings what the window has seen of the presenter. A
 * stage that nobody could observe is unknown or left out, never blocked.
 */
import { diagnoseToolCall } from '@loomdesk/engine-core/diagnostic-snapshot'
import type { DiagnosticStage, ToolDoctorReport, ToolStage } from '@loomdesk/engine-shared'
import type { ChannelRequest } from '@loomdesk/ipc'
import type { SessionManager } from '../sessions/index.ts'

type Sessions = Pick<SessionManager, 'engine' | 'engines' | 'store'>
type Request = ChannelRequest<'diagnostics:toolDoctor'>

/** Says how far a call of the tool would get in the session. */
export async function diagnoseSessionTool(
  sessions: Sessions,
  { sessionId, toolName, presenter }: Request,
): Promise<ToolDoctorReport> {
  sessions.store.requireRecord(sessionId)
  const stages = {
    ...(await findStages(sessions, sessionId, toolName)),
    presenter: findPresenterStage(toolName, presenter),
    bridge: { status: 'unknown', reasonCode: 'bridge-not-observed' } as const,
  }
  return diagnoseToolCall({ toolName, stages })
}

/** Finds how far a call would get in the engine. Without a running agent there is nothing to see. */
async function findStages(
  { engine, engines }: Sessions,
  sessionId: string,
  toolName: string,
): Promise<Partial<Record<ToolStage, DiagnosticStage>>> {
  // With no stages from here, the report shows routing as unknown, not as failed.
  if (!engines.isStarted(sessionId)) return {}
  const [tools, deferred] = await Promise.all([
    engine.engine.listSessionTools(sessionId),
    engine.engine.listDeferredTools(sessionId),
  ])
  // Loaded tools are looked at first, so one that is in both lists counts as active.
  if (tools.some(({ name }) => name === toolName)) {
    const active = pass('runtime-tool-active')
    return { routing: active, capability: active, executor: active }
  }
  // A deferred entry can stand for several tools, so the name may be that of the entry or of one
  // tool within it.
  const family = deferred.find(
    ({ name, headlessToolNames }) => name === toolName || headlessToolNames.includes(toolName),
  )
  // Routing and permission pass and the schema is merely unknown, so the executor becomes the
  // first failure in the report.
  if (family) {
    return {
      routing: pass('runtime-tool-deferred', { category: family.category }),
      permission: pass('runtime-tool-available'),
      schema: { status: 'unknown', reasonCode: 'runtime-schema-deferred' },
      executor: blocked('runtime-executor-deferred'),
    }
  }
  const missing = blocked('runtime-tool-missing')
  return { routing: missing, capability: missing, executor: missing }
}

/** Sees whether the window has words of its own for the tool. */
function findPresenterStage(toolName: string, seen: Request['presenter']): DiagnosticStage {
  if (!seen) return { status: 'unknown', reasonCode: 'renderer-presenter-not-observed' }
  const { registry, category, labelKey } = seen
  // Comes before the look at the category: words seen for read_files say nothing about another
  // tool, whatever their category.
  if (seen.toolName !== toolName) return blocked('renderer-presenter-tool-mismatch')
  if (category === 'generic') return { status: 'unknown', reasonCode: 'renderer-presenter-generic' }
  return pass('renderer-presenter-resolved', { registry, category, labelKey })
}

function pass(reasonCode: string, metadata?: Record<string, unknown>): DiagnosticStage {
  return { status: 'pass', reasonCode, ...(metadata && { metadata }) }
}

function blocked(reasonCode: string): DiagnosticStage {
  return { status: 'blocked', reasonCode }
}
