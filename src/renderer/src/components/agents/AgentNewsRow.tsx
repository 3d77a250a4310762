/*
 * Shows the news of a finished background agent as a row with its mark, name and outcome. Error
 * and result share the body, error first, with a blank line between them if both exist.
 */
import type { News } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { NewsRow } from '../ui/NewsRow.tsx'
import { LookMark } from './TaskFacts.tsx'

interface AgentNews {
  agent: string
  status: 'cancelled' | 'completed' | 'failed'
  result?: string
  error?: string
}

/** How an agent has ended that worked in the background. */
export function AgentNewsRow({ id, news }: { id: string; news: News }) {
  const { t } = useTranslation()
  // The cast checks nothing at run time.
  const { agent, status, result, error } = news as News & AgentNews
  return (
    <NewsRow id={id} mark={<LookMark look={status} />} name={agent} facts={t(`agents.look.${status}`)}>
      {[error, result].filter(Boolean).join('\n\n')}
    </NewsRow>
  )
}
