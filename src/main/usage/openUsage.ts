import { setRateLimitSink } from '@loomdesk/engine-llms'
import { metricsChannels, metricsEnabled, metricsRetentionDays } from '@loomdesk/ipc/areas/metrics'
import { usageChannels } from '@loomdesk/ipc/areas/usage'
import { serve } from '../ipc/index.ts'
import type { ProviderStore } from '../providers/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule } from '../sessions/index.ts'
import { refreshDeepSeekBalance } from './deepSeekBalance.ts'
import { MetricsStore } from './metricsStore.ts'
import { UsageLimits } from './usageLimits.ts'
import { UsageViews } from './usageViews.ts'

const PROBE_INTERVAL_MS = 60_000

interface Needs extends ServiceBase {
  providers: ProviderStore
  sessions: Pick<SessionManager, 'store'>
}

/** Opens what the application knows of its use: how many tokens went where, and how much of each limit is left. */
export function openUsage({ providers, sessions, ...base }: Needs) {
  const metrics = new MetricsStore(base)
  const limits = new UsageLimits(base)
  const views = new UsageViews({ ...base, metrics, limits, providers })
  const sessionModule: SessionModule = {
    async onUse(sessionId, use, turns) {
      try {
        await metrics.recordTurn(use, turns)
      } catch (error) {
        // What the tokens were for must not fail over it.
        base.log.error({ err: error, sessionId }, 'The use of a session could not be recorded')
      }
    },
  }
  setRateLimitSink((snapshot) => limits.capture(snapshot))
  const stopping = new AbortController()
  let probing: NodeJS.Timeout | undefined
  const probe = () => void refreshDeepSeekBalance({ ...base, providers, limits }, stopping.signal)
  return {
    settings: [metricsEnabled, metricsRetentionDays],
    sessionModule,
    channels: {
      ...serve(metricsChannels, {
        'metrics:read': () => metrics.readMetrics(),
        'metrics:export': () => metrics.exportMetricsCsv(),
      }),
      ...serve(usageChannels, {
        'usage:overview': ({ sessionId }) =>
          views.readUsageOverview(sessionId ? sessions.store.rawRecord(sessionId)?.providerId : undefined),
        'usage:report': () => views.readProviderUsageReport(),
      }),
    },
    start() {
      probe()
      probing = setInterval(probe, PROBE_INTERVAL_MS).unref()
    },
    dispose() {
      stopping.abort()
      clearInterval(probing)
      setRateLimitSink(undefined)
      limits.dispose()
    },
  }
}
