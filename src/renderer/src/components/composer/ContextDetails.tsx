import { formatError } from '@loomdesk/engine-shared/browser'
import type { ChannelAnswer } from '@loomdesk/ipc'
import { useContext, useState } from 'react'
import { formatTokens } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { ConversationContext } from '../chat/useSessionChat.ts'
import { runOf } from '../sessions/index.ts'
import { InlineError } from '../ui/index.ts'
import { DisclosureButton } from '../ui/Collapsible.tsx'
import { observeContextUsage } from '../usage/index.ts'

type Section = ChannelAnswer<'diagnostics:context'>['sections'][number]

/** What fills the context of a session's agent, for those who want to know. */
export function ContextDetails({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const conversation = useContext(ConversationContext)
  const [isOpen, setOpen] = useState(false)
  const [sections, setSections] = useState<readonly Section[]>()
  const [error, setError] = useState<string>()
  const read = async () => {
    setError(undefined)
    const contextUsage = observeContextUsage(runOf(sessionId).getState().contextTokens, conversation?.getState().events)
    try {
      setSections((await invoke('diagnostics:context', { sessionId, contextUsage })).sections)
    } catch (failure) {
      setError(formatError(failure))
    }
  }
  const toggle = () => {
    setOpen(!isOpen)
    if (!isOpen) void read()
  }
  return (
    <>
      <DisclosureButton isOpen={isOpen} onClick={toggle}>
        {t(isOpen ? 'context.hideDetails' : 'context.showDetails')}
      </DisclosureButton>
      {isOpen && error && <InlineError onRetry={read}>{error}</InlineError>}
      {isOpen && sections && (
        <dl className="grid grid-cols-[1fr_auto] gap-x-2 gap-y-1 pl-6 tabular-nums">
          {sections.filter(isThere).map((section) => (
            <SectionRow key={section.kind} section={section} />
          ))}
        </dl>
      )}
    </>
  )
}

function isThere({ estimatedTokens, uncertainty }: Section): boolean {
  return estimatedTokens > 0 || uncertainty === 'high'
}

function SectionRow({ section: { kind, estimatedTokens, uncertainty, itemCount } }: { section: Section }) {
  const { t } = useTranslation()
  const tokens = formatTokens(estimatedTokens)
  const size = uncertainty === 'none' ? tokens : `≈ ${tokens}`
  return (
    <>
      <dt>
        {kind === 'tools' && uncertainty !== 'high'
          ? t('context.sections.countedTools', { count: itemCount })
          : t(`context.sections.${kind as 'activeTurn' | 'tools' | 'individualMemory'}`)}
      </dt>
      <dd className="text-right">{uncertainty === 'high' ? t('context.notKnown') : size}</dd>
    </>
  )
}
