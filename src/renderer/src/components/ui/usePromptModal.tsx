import { useMemo, type ReactNode } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { Store, useStore } from '../../store/store.ts'
import { PromptModal, type PromptModalProps } from './dialogs.tsx'

export type PromptOptions = Pick<
  PromptModalProps,
  'title' | 'description' | 'label' | 'placeholder' | 'initialValue' | 'maxLength'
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
  const visible = useStore(queue.requests, ([first]) => first)

  const modal = visible && (
    <PromptModal
      key={visible.id}
      open
      {...visible.options}
      confirmLabel={visible.options.confirmLabel ?? t('common.confirm')}
      cancelLabel={t('common.cancel')}
      onConfirm={(text) => queue.finish(visible, text)}
      // Also called after a confirmation. The request is finished then, and this does nothing.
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
  readonly requests = new Store<readonly PromptRequest[]>([], () => this.#open())
  #isOpen = false

  constructor(scope: unknown) {
    this.scope = scope
  }

  readonly ask = (options: PromptOptions): Promise<string | null> => {
    if (!this.#isOpen) return Promise.resolve(null)
    const { promise, resolve } = Promise.withResolvers<string | null>()
    this.requests.set([...this.requests.getState(), { id: ++lastId, options, resolve }])
    return promise
  }

  finish(request: PromptRequest, text: string | null): void {
    const [first, ...others] = this.requests.getState()
    if (first !== request) return
    this.requests.set(others)
    request.resolve(text)
  }

  #open(): () => void {
    this.#isOpen = true
    return () => {
      this.#isOpen = false
      for (const request of this.requests.getState()) request.resolve(null)
      this.requests.set([])
    }
  }
}
