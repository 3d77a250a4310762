/*
 * Shows a monitor as a row with its pattern, its state and the place it watches, and offers to
 * stop it or to start it again. MonitorRow and MonitorMark both take their words from
 * describeMonitor, so the mark's label and the text agree. The place comes from
 * monitorSourceLabel, which looks up a job's name where the monitor watches a command.
 */
import type { Monitor, MonitorSource } from '@loomdesk/ipc/areas/monitor'
import type { TFunction } from 'i18next'
import { Eye, Play } from 'lucide-react'
import { formatTime } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { StatusMark, StopIcon, useVisibleNow } from '../ui/index.ts'
import { tellFailure } from '../../store/index.ts'
import { BackgroundRow } from './BackgroundRow.tsx'
import { findJobName } from './sessionJobs.ts'

/** What an agent waits for, and where. */
export function MonitorRow({ monitor }: { monitor: Monitor }) {
  const { t } = useTranslation()
  const { monitorId, sessionId, pattern, source, status, updatedAt, lastMatch, error } = monitor
  const now = useVisibleNow(60_000)
  // Everything that is not active, triggered or stopped, gets the restart button and the time of
  // its last update. For an active monitor that fact is false and drops out of the line.
  const isActive = status === 'active'
  const name = t('monitors.waitsFor', { pattern })
  const state = describeMonitor(monitor, t)
  const place = monitorSourceLabel(source)
  // Both channels take the same ids, so one function serves both buttons. Its promise goes back to
  // BackgroundRow, which keeps the button disabled until it settles.
  const change = (channel: 'monitor:restart' | 'monitor:stop') =>
    tellFailure(invoke(channel, { monitorId, sessionId }), t('monitors.changeFailed'))
  return (
    <BackgroundRow
      mark={<MonitorMark monitor={monitor} />}
      name={name}
      facts={[state, place, !isActive && formatTime(updatedAt, now)].filter(Boolean).join(' · ')}
      action={
        isActive
          ? { icon: StopIcon, label: t('monitors.stop', { pattern }), run: () => change('monitor:stop') }
          : { icon: Play, label: t('monitors.restart', { pattern }), run: () => change('monitor:restart') }
      }
    >
      {error && <p className="text-secondary wrap-anywhere text-muted">{error}</p>}
      <dl className="grid grid-cols-[auto_1fr] items-baseline gap-x-4 gap-y-1 text-secondary">
        <Fact name={t('monitors.pattern')} value={pattern} />
        <Fact name={t('monitors.place')} value={place} />
        {lastMatch && <Fact name={t('monitors.lastMatch')} value={lastMatch} />}
      </dl>
    </BackgroundRow>
  )
}

/**
 * A fragment and not a wrapping element: dt and dd have to be direct children of the grid to fall
 * into its two columns.
 */
function Fact({ name, value }: { name: string; value: string }) {
  return (
    <>
      <dt className="text-muted">{name}</dt>
      <dd className="font-mono text-code wrap-anywhere whitespace-pre-wrap">{value}</dd>
    </>
  )
}

/**
 * The two fields that mark and words depend on, so a caller needs no complete Monitor.
 */
type MonitorState = Pick<Monitor, 'error' | 'status'>

export function MonitorMark({ monitor }: { monitor: MonitorState }) {
  const { t } = useTranslation()
  const { status, error } = monitor
  // An error changes the tone of a stopped monitor alone, by the same condition that makes
  // describeMonitor say "failed". Both have to change together.
  const tones = { active: 'accent', triggered: 'success', stopped: error ? 'warning' : 'neutral' } as const
  const icon = status === 'active' ? Eye : undefined
  return <StatusMark tone={tones[status]} icon={icon} label={describeMonitor(monitor, t)} />
}

/**
 * Stopped with an error reads as failed, stopped without one as its plain status. An error on an
 * active or triggered monitor does not change the words.
 */
function describeMonitor({ status, error }: MonitorState, t: TFunction): string {
  return error && status === 'stopped' ? t('monitors.failed') : t(`monitors.status.${status}`)
}

/** Where a monitor looks, in one line. */
export function monitorSourceLabel(source: MonitorSource): string {
  // A command source holds the id of a job. If no name is found for it, the id itself is shown, so
  // the line is never left without a place.
  if (source.kind === 'command') return findJobName(source.id) ?? source.id
  return source.kind === 'file' ? source.path : source.url
}
