import { Bot } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { Icon } from '../ui/index.ts'
import { useTask } from './sessionTasks.ts'
import { nameTask } from './TaskFacts.tsx'

/** Says on a card which agent waits for the answer, unless it is the conversation's own. */
export function AskingAgent({ agentSessionId }: { agentSessionId: string | undefined }) {
  const { t } = useTranslation()
  const task = useTask((one) => one.agentSessionId === agentSessionId)
  if (agentSessionId === undefined) return null
  return (
    <p className="mt-0.5 flex items-start gap-1.5 text-muted">
      <Icon icon={Bot} size="sm" className="mt-0.75 text-subtle" />
      <span className="min-w-0 wrap-anywhere">
        {task ? t('agents.asks', { title: nameTask(task) }) : t('agents.asksUnknown')}
      </span>
    </p>
  )
}
