/*
 * Shows the news of a branch that did not get to its remote: the remote is in the title, the
 * branch in the facts, and the error is the text.
 */
import type { News } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { LookMark } from '../agents/TaskFacts.tsx'
import { NewsRow } from '../ui/NewsRow.tsx'

interface PushFailure {
  unpublishedBranch: string
  remote: string
  error: string
}

/** What a plan's agent has finished, and others do not get. */
export function PushFailureRow({ id, news }: { id: string; news: News }) {
  const { t } = useTranslation()
  // The cast checks nothing at run time. `recognizes` in the contribution tests only
  // `unpublishedBranch`, so whoever sends the news must also fill in `remote` and `error`.
  const { unpublishedBranch, remote, error } = news as News & PushFailure
  const name = t('projectPlans.notPublished', { remote })
  return (
    <NewsRow id={id} mark={<LookMark look="failed" />} name={name} facts={unpublishedBranch}>
      {error}
    </NewsRow>
  )
}
