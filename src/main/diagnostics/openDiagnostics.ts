/*
 * Serves the diagnostics channels, which answer how a session's context, tools, services and
 * configuration stand. The context channel and the exported bundle draw on the same
 * getDiagnosticContext, and the system check and the bundle on the same stages, so the bundle
 * agrees with what the single channels tell. Nothing is kept between requests: each one gathers
 * its facts anew.
 */
import { diagnoseSystem } from '@loomdesk/engine-core/diagnostic-snapshot'
import { createContextBudget } from '@loomdesk/engine-shared'
import { diagnosticsChannels, type EffectiveConfiguration } from '@loomdesk/ipc/areas/diagnostics'
import { serve } from '../ipc/index.ts'
import type { SystemStages } from '../world/index.ts'
import { buildEngineDiagnosticBundle } from './engineDiagnosticBundle.ts'
import { type ContextSources, getDiagnosticContext } from './diagnosticContext.ts'
import { diagnoseSessionTool } from './diagnoseSessionTool.ts'

/**
 * The inherited sources are handed on whole to getDiagnosticContext; the three functions here are
 * used in this module only.
 */
interface Needs extends ContextSources {
  listSecrets(): readonly string[]
  /** What each service sees of itself. */
  listStages(sessionId: string): readonly SystemStages[]
  getEffectiveConfiguration(sessionId: string): EffectiveConfiguration
}

/** What nobody speaks for, because the application does not have it. */
const notWired: SystemStages = {
  hooksPlugins: { status: 'unknown', reasonCode: 'hook-or-plugin-lifecycle-not-observed' },
  scheduler: { status: 'unknown', reasonCode: 'scheduler-control-not-wired' },
  remote: { status: 'unknown', reasonCode: 'remote-link-not-wired' },
}

/** Opens what tells people and their helpers how a session stands. */
export function openDiagnostics({ listSecrets, listStages, getEffectiveConfiguration, ...sources }: Needs) {
  const { sessions } = sources
  const getSystemDiagnosticStages = (sessionId: string): SystemStages => {
    sessions.store.requireRecord(sessionId)
    // Later entries win and replace a stage as a whole. If a service reports a scheduler that
    // passes, that stands in place of "scheduler-control-not-wired", while remote keeps its
    // default if nobody reports it. The empty first object keeps notWired itself unchanged.
    return Object.assign({}, notWired, ...listStages(sessionId)) as SystemStages
  }
  return {
    channels: serve(diagnosticsChannels, {
      async 'diagnostics:bundle'({ sessionId, contextUsage, runDiagnostics: run, performanceBreaches }) {
        // Secrets are listed at the time of the export, so a key added since the start is struck
        // out too. The run is included only if the caller sent one.
        return buildEngineDiagnosticBundle({
          workspaceRoot: sources.sessions.resolveFolder(sessionId),
          context: await getDiagnosticContext(sources, sessionId, contextUsage),
          observations: { contextUsage, renderer: { ...(run && { run }), performanceBreaches } },
          system: { components: getSystemDiagnosticStages(sessionId) },
          secrets: listSecrets(),
        })
      },
      async 'diagnostics:context'({ sessionId, contextUsage }) {
        const { inputs, provider } = await getDiagnosticContext(sources, sessionId, contextUsage)
        return createContextBudget(inputs, provider)
      },
      'diagnostics:toolDoctor': (request) => diagnoseSessionTool(sessions, request),
      'diagnostics:systemDoctor': ({ sessionId }) =>
        diagnoseSystem({ components: getSystemDiagnosticStages(sessionId) }),
      'diagnostics:effectiveConfig': ({ sessionId }) => getEffectiveConfiguration(sessionId),
    }),
  }
}
