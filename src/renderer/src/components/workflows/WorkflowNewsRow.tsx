/*
 * Turns a piece of news into a row of the conversation: its name goes into the heading, and its
 * error, made a string first, is translated and becomes the text below.
 */
import { X } from 'lucide-react'
import type { News } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { translateEngineText } from '../sessions/translateEngineText.ts'
import { Icon } from '../ui/index.ts'
import { NewsRow } from '../ui/NewsRow.tsx'

/** Tells in the conversation that a workflow has failed, and why. */
export function WorkflowNewsRow({ id, news }: { id: string; news: News }) {
  const { t } = useTranslation()
  return (
    <NewsRow
      id={id}
      mark={<Icon icon={X} size="sm" className="text-error" />}
      name={t('workflows.failed', { name: news.name })}
    >
      {translateEngineText(String(news.error))}
    </NewsRow>
  )
}
