/*
 * Shows the entries of the eventLog store: what happened, what became of it, how many runs it
 * queued and where it came from. The panel shows the first few until the person asks for the rest,
 * and has the store load again when the refresh button is pressed. EventRow turns one entry into a
 * line of facts, with its look taken from statuses.
 */
import type { AutomationEventEntry } from '@loomdesk/ipc/areas/scheduler'
import type { ParseKeys } from 'i18next'
import { RefreshCw } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { translateMessage } from '../../ipc/index.ts'
import { useStore } from '../../store/index.ts'
import { Button, IconButton, InlineError, Skeleton, StatusMark, type Tone } from '../ui/index.ts'
import { formatIsoTime, nameEvent } from './automationLook.ts'
import { eventLog } from './automationStore.ts'

/**
 * The Record type demands an entry for each status, so a new one in the IPC type does not compile
 * until it has a look here.
 */
const statuses: Record<AutomationEventEntry['status'], { tone: Tone; label: ParseKeys }> = {
  received: { tone: 'neutral', label: 'automations.events.statusReceived' },
  unmatched: { tone: 'neutral', label: 'automations.events.statusUnmatched' },
  queued: { tone: 'success', label: 'automations.events.statusQueued' },
  suppressed: { tone: 'neutral', label: 'automations.events.statusSuppressed' },
  failed: { tone: 'error', label: 'automations.events.statusFailed' },
}

/** A busy project has hundreds a day. */
const SHOWN_AT_FIRST = 5

/** What has happened that automations can wait for, and what it has set off. */
export function EventLogPanel() {
  const { t } = useTranslation()
  const { value: events, error } = useStore(eventLog)
  const [showsAll, setShowsAll] = useState(false)
  // Takes the first entries in the order of the store. With 12 events 5 show and the button
  // appears; with 5 or fewer, shown is as long as events and it does not.
  const shown = showsAll ? events : events?.slice(0, SHOWN_AT_FIRST)
  // Events that are there stay in sight next to an error. The skeleton and the text for an empty
  // log need error to be null, so that a failure is not taken for either.
  return (
    <section className="flex flex-col gap-2">
      <header className="flex items-center justify-between">
        <h2 className="font-semibold">{t('automations.events.title')}</h2>
        <IconButton icon={RefreshCw} label={t('automations.events.refresh')} onClick={() => void eventLog.reload()} />
      </header>
      {error !== null && <InlineError>{t('automations.events.failed', { error })}</InlineError>}
      {!events && error === null && <Skeleton className="h-20" />}
      {events?.length === 0 && error === null && <p className="text-muted">{t('automations.events.empty')}</p>}
      <ul className="flex flex-col gap-2">
        {shown?.map((event) => (
          <EventRow key={event.eventId} event={event} />
        ))}
      </ul>
      {events && shown && shown.length < events.length && (
        <Button variant="ghost" className="-ml-2 self-start" onClick={() => setShowsAll(true)}>
          {t('automations.results.more')}
        </Button>
      )}
    </section>
  )
}

function EventRow({ event }: { event: AutomationEventEntry }) {
  const { t } = useTranslation()
  const { eventType, source, receivedAt, status, queuedRunCount: count, error } = event
  const { tone, label } = statuses[status]
  // What does not apply is false or empty here and falls out in filter(Boolean) below: a count of
  // 0 adds nothing, a count of 2 adds its own part.
  const facts = [formatIsoTime(receivedAt), t(label), count > 0 && t('automations.events.started', { count }), source]
  return (
    <li className="flex items-start gap-2">
      <StatusMark tone={tone} label={t(label)} className="mt-0.5" />
      <div className="min-w-0">
        <p className="wrap-anywhere">{nameEvent(eventType)}</p>
        <p className="text-secondary wrap-anywhere text-muted tabular-nums">{facts.filter(Boolean).join(' · ')}</p>
        {error !== undefined && <p className="text-secondary wrap-anywhere text-error">{translateMessage(error)}</p>}
      </div>
    </li>
  )
}
