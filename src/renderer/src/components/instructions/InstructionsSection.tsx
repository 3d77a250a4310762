import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { SharedReading, useConfigValue, useStore } from '../../store/index.ts'
import { useSelectedSession } from '../sessions/index.ts'
import { SectionCard } from '../settings/SectionCard.tsx'
import { Field, InlineError, Skeleton, Textarea } from '../ui/index.ts'
import { SourceList } from './SourceList.tsx'

/** What agents are told before anybody asks them anything. */
export function InstructionsSection() {
  const { t } = useTranslation()
  const sessionId = useSelectedSession()?.id
  return (
    <SectionCard title={t('instructions.title')}>
      <GlobalInstructions />
      <RuleFiles key={sessionId} sessionId={sessionId} />
    </SectionCard>
  )
}

function GlobalInstructions() {
  const { t } = useTranslation()
  const [saved, save] = useConfigValue('globalInstructions', '')
  const [draft, setDraft] = useState<string>()
  const keep = () => {
    if (draft !== undefined && draft !== saved) save(draft)
    setDraft(undefined)
  }
  return (
    <Field label={t('instructions.global')} hint={t('instructions.globalHint')}>
      <Textarea
        minRows={3}
        maxRows={16}
        placeholder={t('instructions.globalPlaceholder')}
        value={draft ?? saved}
        onChange={(event) => setDraft(event.target.value)}
        onBlur={keep}
      />
    </Field>
  )
}

function RuleFiles({ sessionId }: { sessionId: string | undefined }) {
  const { t } = useTranslation()
  const [reading] = useState(
    () => new SharedReading({ read: () => invoke('instructions:list', { sessionId }), follow: followFiles }),
  )
  const { value, error } = useStore(reading)
  if (!value) return error === null ? <Skeleton className="h-12" /> : <InlineError>{error}</InlineError>
  return <SourceList title={t('instructions.rules')} hint={t('instructions.rulesHint')} sources={value.rules} />
}

/** They are changed in other programs. */
function followFiles(onChange: () => void): () => void {
  window.addEventListener('focus', onChange)
  return () => window.removeEventListener('focus', onChange)
}
