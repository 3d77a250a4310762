import { isRecord } from '@loomdesk/engine-shared/browser'
import type { SideQuestionResult } from '@loomdesk/ipc/areas/sideQuestion'
import { useTranslation } from '../../i18n/index.ts'
import { Markdown } from '../ui/Markdown.tsx'

/** What the person has asked aside, with the answer that they have brought into the conversation. */
export function SideAnswerRow({ result: { question, answer } }: { result: SideQuestionResult }) {
  const { t } = useTranslation()
  return (
    <section aria-label={t('aside.answered')} className="border-l-2 border-border pl-3">
      <p className="text-secondary text-muted">
        {t('aside.answered')} · <span className="wrap-anywhere">{question}</span>
      </p>
      <Markdown>{answer}</Markdown>
    </section>
  )
}

export function isSideAnswer(news: unknown): news is SideQuestionResult {
  return isRecord(news) && news.kind === 'side-question-result'
}
