/*
 * Lists the queued prompts of a session and lets the person send, reorder or take them back. The
 * list itself comes in through `queued`; nothing here changes it locally, so each action is a call
 * over IPC and the bar shows the outcome when new props arrive. Calls that change or remove
 * entries carry what this render believed the queue to hold, and failures go to `tellFailure`.
 */
import type { QueuedPrompt } from '@loomdesk/ipc/areas/session'
import { Pencil, X } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { moveToSessionComposer } from '../sessions/sessionDrafts.ts'
import { Button, cn, IconButton, SortableRow } from '../ui/index.ts'
import { tellFailure } from '../../store/index.ts'
import { isInternalEngineMessage } from '../sessions/internalMessages.ts'

interface QueueBarProps {
  sessionId: string
  queued: readonly QueuedPrompt[]
  /** No turn runs behind which they could wait: the agent gets them when the person says so. */
  isAtRest: boolean
}

/** The messages that wait for the agent. Whoever wants to change one gets it back into the composer. */
export function QueueBar({ sessionId, queued, isAtRest }: QueueBarProps) {
  const { t } = useTranslation()
  const [isMoving, setMoving] = useState(false)
  // Internal messages are hidden from the list and its count but stay in `queued`. Reordering must
  // keep using the full list, because the hidden ones have places in the order too.
  const prompts = queued.filter(({ prompt }) => !isInternalEngineMessage(prompt))
  if (prompts.length === 0) return null

  // Both the pencil and the cross end up here, so removing a prompt also puts its text into the
  // composer. The expected text goes along with the id, as the entry may have changed since it was
  // drawn.
  const takeBack = ({ id: promptId, prompt: expectedPrompt }: QueuedPrompt) => {
    // Wrapped in one async function so that an error while moving the prompt to the composer is
    // reported like a failed call.
    const work = async () => {
      const { removed } = await invoke('session:queueDelete', { sessionId, promptId, expectedPrompt })
      // The agent may have it already.
      if (removed) moveToSessionComposer(sessionId, removed.prompt, removed)
    }
    return tellFailure(work(), t('chat.queueRemoveFailed'))
  }
  const reorder = async (order: string[]) => {
    // A further drop is ignored until the running call has settled, since its `expectedOrder`
    // would still come from the old queue.
    if (isMoving) return
    setMoving(true)
    const expectedOrder = queued.map(({ id }) => id)
    await tellFailure(invoke('session:queueReorder', { sessionId, expectedOrder, order }), t('chat.queueReorderFailed'))
    setMoving(false)
  }

  const send = () =>
    tellFailure(invoke('session:queueSend', { sessionId }), t('chat.queueSendFailed', { count: prompts.length }))

  return (
    <section aria-label={t('chat.queued', { count: prompts.length })} className="mb-2">
      <div className="mb-1 flex items-center justify-between gap-3 text-secondary text-subtle">
        {t('chat.queued', { count: prompts.length })}
        {isAtRest && (
          <Button size="sm" variant="secondary" onClick={() => void send()}>
            {t('chat.sendQueued')}
          </Button>
        )}
      </div>
      <ol className="max-h-40 overflow-y-auto rounded-block border border-border bg-surface">
        {prompts.map((item) => (
          <SortableRow
            key={item.id}
            id={item.id}
            ids={queued.map(({ id }) => id)}
            handleLabel={t('chat.moveQueued')}
            onReorder={(order) => void reorder(order)}
            className="py-0.5 pr-1"
          >
            <span title={item.prompt} className={cn('min-w-0 flex-1 truncate', queued.length === 1 && 'pl-3')}>
              {item.prompt}
            </span>
            <IconButton icon={Pencil} size="sm" label={t('chat.editQueued')} onClick={() => void takeBack(item)} />
            <IconButton icon={X} size="sm" label={t('chat.removeQueued')} onClick={() => void takeBack(item)} />
          </SortableRow>
        ))}
      </ol>
    </section>
  )
}
