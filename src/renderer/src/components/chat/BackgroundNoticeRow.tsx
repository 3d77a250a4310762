/*
 * Turns the payload of a background notice into one row: text that parses to a record is matched
 * against the kinds of news that contributions bring, and what matches nothing is shown as it
 * came.
 */
import { isRecord, parseJson } from '@loomdesk/engine-shared/browser'
import { memo } from 'react'
import { contributed, Part, type News } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { NewsRow } from '../ui/NewsRow.tsx'

/** One line for something that has happened outside of any turn, as the subject shows it that it belongs to. */
export const BackgroundNoticeRow = memo(function BackgroundNoticeRow({ id, payload }: { id: string; payload: string }) {
  const { t } = useTranslation()
  const news = parseJson(payload)
  const kind = isRecord(news) && findKind(news)
  if (kind) {
    return (
      <Part>
        <kind.Row id={id} news={news} />
      </Part>
    )
  }
  return (
    <NewsRow id={id} name={t('jobs.ended')}>
      {payload}
    </NewsRow>
  )
})

/**
 * A kind named by news.kind wins over one that merely recognizes the news, whatever the order of
 * the contributions.
 */
function findKind(news: News) {
  const kinds = contributed().flatMap((contribution) => Object.entries(contribution.news ?? {}))
  const named = kinds.find(([kind]) => kind === news.kind)
  const found = named ?? kinds.find(([, { recognizes }]) => recognizes?.(news))
  return found?.[1]
}
