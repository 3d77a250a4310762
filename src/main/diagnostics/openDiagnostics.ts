import { createContextBudget } from '@loomdesk/engine-shared'
import { diagnosticsChannels } from '@loomdesk/ipc/areas/diagnostics'
import { serve } from '../ipc/index.ts'
import { buildEngineDiagnosticBundle } from './engineDiagnosticBundle.ts'
import { type ContextSources, getDiagnosticContext } from './diagnosticContext.ts'

interface Needs extends ContextSources {
  listSecrets(): readonly string[]
}

/** Opens what tells people and their helpers how a session stands. */
export function openDiagnostics({ listSecrets, ...sources }: Needs) {
  return {
    channels: serve(diagnosticsChannels, {
      async 'diagnostics:bundle'({ sessionId, contextUsage, runDiagnostics: run, performanceBreaches }) {
        return buildEngineDiagnosticBundle({
          workspaceRoot: sources.sessions.resolveFolder(sessionId),
          context: await getDiagnosticContext(sources, sessionId, contextUsage),
          observations: { contextUsage, renderer: { ...(run && { run }), performanceBreaches } },
          secrets: listSecrets(),
        })
      },
      async 'diagnostics:context'({ sessionId, contextUsage }) {
        const { inputs, provider } = await getDiagnosticContext(sources, sessionId, contextUsage)
        return createContextBudget(inputs, provider)
      },
    }),
  }
}
