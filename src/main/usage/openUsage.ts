/*
 * Connects the sources of usage data to the channels that show it. Each use that a session reports
 * goes through `onUse` into the metrics history, while the engine's rate limit sink and the two
 * refresh calls work with one shared `limits` object; the views read both when a channel asks.
 * Opening already sets the sink and follows events, but the regular probes begin only with
 * `start()`. `dispose()` ends all of this and has to run for the last limits to be saved.
 */
import { setRateLimitSink } from '@loomdesk/engine-llms'
import { metricsChannels, metricsEnabled, metricsRetentionDays } from '@loomdesk/ipc/areas/metrics'
import { usageChannels } from '@loomdesk/ipc/areas/usage'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { World } from '../world/index.ts'
import type { SessionModule } from '../sessions/index.ts'
import { refreshOpenAICodexPlanUsage } from './codexPlanUsage.ts'
import { refreshDeepSeekBalance } from './deepSeekBalance.ts'
import { MetricsStore } from './metricsStore.ts'
import { UsageLimits } from './usageLimits.ts'
import { UsageViews } from './usageViews.ts'

const PROBE_INTERVAL_MS = 60_000

type Needs = ServiceBase & Pick<World, 'askOnce' | 'providers' | 'sessions'>

/** Opens what the application knows of its use: how many tokens went where, and how much of each limit is left. */
export function openUsage({ askOnce, providers, sessions, ...base }: Needs) {
  const metrics = new MetricsStore(base)
  const limits = new UsageLimits(base)
  const views = new UsageViews({ ...base, metrics, limits, providers })
  const sessionModule: SessionModule = {
    async onUse(sessionId, use, turns) {
      try {
        await metrics.recordTurn(use, turns)
      } catch (error) {
        // The turn must not fail because its usage cannot be recorded.
        base.log.error({ err: error, sessionId }, 'The use of a session could not be recorded')
      }
    },
  }
  // Set on opening and not in `start()`, so that limits from answers that come before the first
  // probe are kept too.
  setRateLimitSink((snapshot) => limits.capture(snapshot))
  const stopping = new AbortController()
  let probing: NodeJS.Timeout | undefined
  const needs = { ...base, providers, limits }
  const probePlans = () => void refreshOpenAICodexPlanUsage(needs, stopping.signal)
  const probe = () => {
    void refreshDeepSeekBalance(needs, stopping.signal)
    probePlans()
  }
  // The models of a plan are read as soon as somebody has signed in.
  const unfollow = base.onEvent(({ kind }) => {
    if (kind === 'provider-models-updated') probePlans()
  })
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
        'session:advise': async (request) => {
          const { runAdvisor } = await import('./advisor.ts')
          return runAdvisor({ ...base, askOnce, providers, sessions }, request, stopping.signal)
        },
      }),
    },
    start() {
      probe()
      // The first probe has run by now, as an interval would wait a full minute before its first
      // call. `unref` keeps the timer from holding the process open.
      probing = setInterval(probe, PROBE_INTERVAL_MS).unref()
    },
    dispose() {
      // The order matters at the end: the sink is removed before `limits.dispose()` writes what is
      // still unsaved, because a later capture would start a new save timer that nobody flushes.
      stopping.abort()
      unfollow()
      clearInterval(probing)
      setRateLimitSink(undefined)
      limits.dispose()
    },
  }
}
