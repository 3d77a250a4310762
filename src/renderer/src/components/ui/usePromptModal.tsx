import { useMemo, useSyncExternalStore, type ReactNode } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { PromptModal, type PromptModalProps } from './dialogs.tsx'

export type PromptOptions = Pick<
  PromptModalProps,
  'title' | 'description' | 'label' | 'placeholder' | 'initialValue'
> & { confirmLabel?: string }

/**
 * Asks for a text as a promise: `await ask({ title })` gives the trimmed text, or null when the person cancels. Requests
 * show one after the other. When `scope` changes, such as the selected session, or the caller goes away, all end with
 * null. The caller renders `modal`.
 */
export function usePromptModal(scope: unknown): {
  ask(options: PromptOptions): Promise<string | null>
  modal: ReactNode
} {
  const { t } = useTranslation()
  const queue = useMemo(() => new PromptQueue(scope), [scope])
  const visible = useSyncExternalStore(queue.subscribe, queue.getFirst)

  const modal = visible && (
    <PromptModal
      key={visible.id}
      open
      {...visible.options}
      confirmLabel={visible.options.confirmLabel ?? t('common.confirm')}
      cancelLabel={t('common.cancel')}
      onConfirm={(text) => queue.finish(visible, text)}
      // Comes after a confirmation too, and finds the request gone.
      onOpenChange={() => queue.finish(visible, null)}
    />
  )
  return { ask: queue.ask, modal }
}

interface PromptRequest {
  id: number
  options: PromptOptions
  resolve(text: string | null): void
}

let lastId = 0

/** The requests of one scope. It lives as long as the hook listens to it. */
class PromptQueue {
  readonly scope: unknown
  #requests: PromptRequest[] = []
  #onChange?: () => void

  constructor(scope: unknown) {
    this.scope = scope
  }

  readonly subscribe = (onChange: () => void) => {
    this.#onChange = onChange
    return () => {
      this.#onChange = undefined
      for (const request of this.#requests.splice(0)) request.resolve(null)
    }
  }

  readonly getFirst = () => this.#requests[0]

  readonly ask = (options: PromptOptions): Promise<string | null> => {
    if (!this.#onChange) return Promise.resolve(null)
    const { promise, resolve } = Promise.withResolvers<string | null>()
    this.#requests.push({ id: ++lastId, options, resolve })
    this.#onChange()
    return promise
  }

  finish(request: PromptRequest, text: string | null): void {
    if (this.#requests[0] !== request) return
    this.#requests.shift()
    this.#onChange?.()
    request.resolve(text)
  }
}
