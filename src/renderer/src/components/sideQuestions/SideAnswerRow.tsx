import type { SideQuestionResult } from '@loomdesk/ipc/areas/sideQuestion'
import type { News } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { Markdown } from '../ui/Markdown.tsx'

/** What the person has asked aside, with the answer that they have brought into the conversation. */
export function SideAnswerRow({ news }: { news: News }) {
  const { t } = useTranslation()
  const { question, answer, error } = news as News & SideQuestionResult
  return (
    <section aria-label={t('aside.answered')} className="border-l-2 border-border pl-3">
      <p className="text-secondary text-muted">
        {t('aside.answered')} · <span className="wrap-anywhere">{question}</span>
      </p>
      {error === undefined ? <Markdown>{answer ?? ''}</Markdown> : <p className="text-error">{error}</p>}
    </section>
  )
}
