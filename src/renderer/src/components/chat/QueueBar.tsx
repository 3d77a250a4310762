import type { QueuedPrompt } from '@loomdesk/ipc/areas/session'
import { GripVertical, Pencil, X } from 'lucide-react'
import { useState, type DragEvent, type KeyboardEvent } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { moveToSessionComposer } from '../composer/sessionDrafts.ts'
import { Button, cn, Icon, IconButton, tellFailure } from '../ui/index.ts'
import { isInternalEngineMessage } from './internalMessages.ts'
import type { SessionChatStore } from './sessionChatStore.ts'

interface QueueBarProps {
  sessionId: string
  queued: readonly QueuedPrompt[]
  /** No turn runs behind which they could wait: the agent gets them when the person says so. */
  isAtRest: boolean
  store: Pick<SessionChatStore, 'removeQueued' | 'reorderQueue' | 'sendQueued'>
}

/** The messages that wait for the agent. Whoever wants to change one gets it back into the composer. */
export function QueueBar({ sessionId, queued, isAtRest, store }: QueueBarProps) {
  const { t } = useTranslation()
  const [isMoving, setMoving] = useState(false)
  const prompts = queued.filter(({ prompt }) => !isInternalEngineMessage(prompt))
  if (prompts.length === 0) return null

  const takeBack = ({ id, prompt }: QueuedPrompt) => {
    const work = async () => {
      const removed = await store.removeQueued(id, prompt)
      if (removed) moveToSessionComposer(sessionId, removed.prompt, removed)
    }
    return tellFailure(work(), t('chat.queueRemoveFailed'))
  }
  const move = async (id: string, destination: number) => {
    const order = moveId(
      queued.map((item) => item.id),
      id,
      destination,
    )
    if (!order || isMoving) return
    setMoving(true)
    await tellFailure(store.reorderQueue(order), t('chat.queueReorderFailed'))
    setMoving(false)
  }
  const drop = (event: DragEvent<HTMLLIElement>, index: number) => {
    event.preventDefault()
    const id = event.dataTransfer.getData('text/plain')
    const { top, height } = event.currentTarget.getBoundingClientRect()
    const insertion = event.clientY > top + height / 2 ? index + 1 : index
    const source = queued.findIndex((item) => item.id === id)
    void move(id, source < insertion ? insertion - 1 : insertion)
  }
  const moveByKey = (event: KeyboardEvent, id: string, index: number) => {
    if (event.key !== 'ArrowUp' && event.key !== 'ArrowDown') return
    event.preventDefault()
    void move(id, event.key === 'ArrowUp' ? index - 1 : index + 1)
  }

  return (
    <section aria-label={t('chat.queued', { count: prompts.length })} className="mb-2">
      <div className="mb-1 flex items-center justify-between gap-3 text-secondary text-subtle">
        {t('chat.queued', { count: prompts.length })}
        {isAtRest && (
          <Button
            size="sm"
            variant="secondary"
            onClick={() => void tellFailure(store.sendQueued(), t('chat.queueSendFailed', { count: prompts.length }))}
          >
            {t('chat.sendQueued')}
          </Button>
        )}
      </div>
      <ol className="max-h-40 overflow-y-auto rounded-block border border-border bg-surface">
        {prompts.map((item) => {
          const index = queued.indexOf(item)
          return (
            // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- its first button moves it by keyboard
            <li
              key={item.id}
              draggable
              onDragStart={(event) => event.dataTransfer.setData('text/plain', item.id)}
              onDragOver={(event) => event.preventDefault()}
              onDrop={(event) => drop(event, index)}
              className="flex items-center gap-1 py-0.5 pr-1 not-first:border-t not-first:border-border"
            >
              {queued.length > 1 && (
                <button
                  type="button"
                  aria-label={t('chat.moveQueued')}
                  onKeyDown={(event) => moveByKey(event, item.id, index)}
                  className="focus-ring flex size-control shrink-0 cursor-grab items-center justify-center rounded-control text-subtle"
                >
                  <Icon icon={GripVertical} size="sm" />
                </button>
              )}
              <span title={item.prompt} className={cn('min-w-0 flex-1 truncate', queued.length === 1 && 'pl-3')}>
                {item.prompt}
              </span>
              <IconButton icon={Pencil} size="sm" label={t('chat.editQueued')} onClick={() => void takeBack(item)} />
              <IconButton icon={X} size="sm" label={t('chat.removeQueued')} onClick={() => void takeBack(item)} />
            </li>
          )
        })}
      </ol>
    </section>
  )
}

/** The new order, or nothing when the id would stay where it is or leave the list. */
function moveId(ids: readonly string[], id: string, destination: number): string[] | undefined {
  const source = ids.indexOf(id)
  if (source === -1 || source === destination || destination < 0 || destination >= ids.length) return undefined
  return ids.toSpliced(source, 1).toSpliced(destination, 0, id)
}
