/*
 * Lists the hooks that apply to the selected session, with a button to examine or revoke those of
 * the project, and below them the session's past runs. Both parts create their reading once per
 * mount and rely on the keys set by `HooksSection` to start afresh when another session is
 * selected. Without a session, the list is still requested and the runs are left out.
 */
import type { HookRunSummary, HookSource } from '@loomdesk/ipc/areas/hook'
import { useState } from 'react'
import { useWorkbench } from '../../contributions/index.ts'
import { formatTime } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { SharedReading, tellFailure, useStore } from '../../store/index.ts'
import { SourceList } from '../instructions/SourceList.tsx'
import { useSelectedSession } from '../sessions/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Button, InlineError, Skeleton } from '../ui/index.ts'
import { readHooks } from './hookReading.ts'
import { HooksDialog } from './HooksDialog.tsx'

/** The programs that take part in the work of agents, and how that went in the open session. */
export function HooksSection() {
  const { t } = useTranslation()
  const sessionId = useSelectedSession()?.id
  return (
    <SectionCard title={t('hooks.title')}>
      <HookList key={sessionId} sessionId={sessionId} />
      {sessionId !== undefined && <Runs key={`runs of ${sessionId}`} sessionId={sessionId} />}
    </SectionCard>
  )
}

function HookList({ sessionId }: { sessionId: string | undefined }) {
  const { t } = useTranslation()
  const { openDialog } = useWorkbench()
  const [reading] = useState(() => readHooks({ sessionId }))
  const { value: hooks, error } = useStore(reading)
  // A list that has been read takes precedence over an error; the error and its retry appear only
  // while there is nothing to show.
  if (!hooks)
    return error === null ? <Skeleton className="h-12" /> : <InlineError onRetry={reading.reload}>{error}</InlineError>
  // The dialog gets a single hook here, so approving it leaves other waiting ones untouched.
  const look = (hook: HookSource) => openDialog(HooksDialog, { place: { sessionId }, hooks: [hook] })
  // Nothing is reloaded here: the reading from `readHooks` follows events of its own and asks
  // again when they come.
  const revoke = ({ path, sha256 = '' }: HookSource) =>
    tellFailure(invoke('hook:trust', { sessionId, path, sha256, trusted: false }), t('hooks.allowFailed'))
  return (
    <SourceList
      title={t('hooks.listTitle')}
      hint={t('hooks.hint')}
      sources={hooks}
      describe={({ event, waits }) => ({
        description: t(`hooks.events.${event}`),
        note: waits ? t('hooks.waits') : undefined,
      })}
      renderState={(hook) =>
        hook.ofProject &&
        !hook.problem && (
          <Button size="sm" variant="secondary" onClick={() => (hook.waits ? look(hook) : void revoke(hook))}>
            {hook.waits ? t('hooks.look', { count: 1 }) : t('hooks.revoke')}
          </Button>
        )
      }
    />
  )
}

/**
 * This reading has no `follow`, so later runs do not appear by themselves. While it loads, when it
 * fails and when there are no runs, the block is absent, heading included.
 */
function Runs({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const [reading] = useState(() => new SharedReading({ read: () => invoke('hook:runs', { sessionId }) }))
  const { value: runs = [] } = useStore(reading)
  if (runs.length === 0) return null
  return (
    <div>
      <h3 className="font-medium">{t('hooks.runs')}</h3>
      <ul className="mt-1">
        {runs.map((run, index) => (
          // oxlint-disable-next-line react/no-array-index-key -- read once
          <RunRow key={index} run={run} />
        ))}
      </ul>
    </div>
  )
}

/**
 * Repeated statuses are named once, in the order of their first appearance: completed, completed,
 * failed becomes “ran, failed” in English.
 */
function RunRow({ run: { hookName, startedAt, statuses, error } }: { run: HookRunSummary }) {
  const { t } = useTranslation()
  return (
    <li className="py-0.5 wrap-anywhere">
      <span className="text-muted tabular-nums">{formatTime(Date.parse(startedAt))}</span>{' '}
      <span className="font-mono text-code">{hookName}</span>{' '}
      {[...new Set(statuses)].map((status) => t(`hooks.statuses.${status}`)).join(', ')}
      {error !== undefined && <p className="line-clamp-4 text-secondary text-warning">{error}</p>}
    </li>
  )
}
