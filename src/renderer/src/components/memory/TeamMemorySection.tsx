/*
 * Shows what the team of the selected session's project has said: conflicts first, then people and
 * topics as lists that unfold. TeamMemory reads the overview through a SharedReading that follows
 * memory events. The text of a person or topic is read only when its name is opened, by Content
 * with a reading of its own.
 */
import type { TeamVoice } from '@loomdesk/ipc/areas/memory'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { SharedReading, useStore } from '../../store/index.ts'
import { Markdown } from '../ui/Markdown.tsx'
import { useSelectedSession } from '../sessions/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { InlineError, ListRow } from '../ui/index.ts'
import { followMemory } from './projectMemory.ts'

/** Who in the team of the open session's project has said what, as the repository keeps it. */
export function TeamMemorySection() {
  const session = useSelectedSession()
  // The reading below is made once and holds on to its sessionId. The key forces a new TeamMemory
  // for another session, which would otherwise go on showing the former team.
  return session && <TeamMemory key={session.id} sessionId={session.id} />
}

function TeamMemory({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  // The initializer runs only on mount, so renders share one reading instead of starting a new one
  // each time.
  const [reading] = useState(
    () => new SharedReading({ read: () => invoke('teamMemory:overview', { sessionId }), follow: followMemory }),
  )
  const { value, error } = useStore(reading)
  const [shown, setShown] = useState<string>()
  // Before the first value, an error stands alone with a way to retry. Once there is a value, an
  // error appears above the lists and they stay.
  if (!value) return error !== null && <InlineError onRetry={reading.reload}>{error}</InlineError>
  const { people, topics, conflicts } = value
  const lists = [
    {
      title: t('memory.people'),
      names: people,
      read: (subject: string) => invoke('teamMemory:person', { sessionId, subject }),
    },
    {
      title: t('memory.topics'),
      names: topics,
      // The topic channel answers with an object and the person channel with plain text.
      // Unwrapping it here lets Content treat both alike.
      read: async (topic: string) => (await invoke('teamMemory:topic', { sessionId, topic })).content,
    },
  ]
  return (
    <SectionCard title={t('memory.teamSaid')}>
      {error !== null && <InlineError>{error}</InlineError>}
      {people.length === 0 && <p className="text-pretty text-muted">{t('memory.teamNothing')}</p>}
      {conflicts.length > 0 && (
        <div>
          <h3 className="font-medium">{t('memory.conflicts')}</h3>
          <ul className="mt-1">
            {conflicts.flat().map((voice) => (
              <li key={JSON.stringify(voice)} className="py-0.5 text-pretty">
                {describeVoice(voice)}
              </li>
            ))}
          </ul>
        </div>
      )}
      {lists.map(
        ({ title, names, read }) =>
          names.length > 0 && (
            <div key={title}>
              <h3 className="font-medium">{title}</h3>
              {names.map((name) => {
                // One string holds what is open, so at most one name is unfolded across both
                // lists. The title is part of it because a person and a topic may have the same
                // name.
                const isShown = shown === title + name
                return (
                  <div key={name} className="-mx-2">
                    <ListRow aria-expanded={isShown} onClick={() => setShown(isShown ? undefined : title + name)}>
                      {name}
                    </ListRow>
                    {isShown && <Content read={() => read(name)} />}
                  </div>
                )
              })}
            </div>
          ),
      )}
    </SectionCard>
  )

  function describeVoice({ subject, role, date, body }: TeamVoice): string {
    const who = subject ?? t('memory.agent')
    return `${role ? `${who} (${role})` : who}, ${date}: ${body}`
  }
}

function Content({ read }: { read(): Promise<string> }) {
  // Keeps the read function of the first render, although the parent passes a new one each time.
  // Closing a name unmounts this, so opening it again makes a new reading.
  const [reading] = useState(() => new SharedReading({ read }))
  const { value, error } = useStore(reading)
  // Compared with undefined, so that an empty text still counts as an answer.
  if (value !== undefined) return <Markdown className="px-2 pb-2">{value}</Markdown>
  return (
    error !== null && (
      <InlineError className="px-2 pb-2" onRetry={reading.reload}>
        {error}
      </InlineError>
    )
  )
}
