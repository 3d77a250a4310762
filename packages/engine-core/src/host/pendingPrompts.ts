import { isDeepStrictEqual } from 'node:util'
import type { PendingPrompt, PromptDelivery, ProviderMessage } from '@loomdesk/engine-shared'
import { requirePrompt } from './turnInput.ts'
import type { TurnInput } from './types.ts'

export interface PendingPromptsOptions {
  /** Told the whole queue after each change of it, and the prompt that has just left it for the agent. */
  onChange: (sessionId: string, prompts: PendingPrompt[], delivered?: PendingPrompt) => void
  /** A prompt is to reach the agent soon, which may have nothing to do at the moment. */
  onSteer: (sessionId: string) => void
}

export type WaitingPrompt = TurnInput & Pick<PendingPrompt, 'id' | 'delivery'>

interface PromptReference {
  sessionId: string
  promptId: string
}

/**
 * The messages that wait behind the running turns, by session. Those of the application come last, and are not listed.
 *
 * What a person has written stays here until the stored transcript holds it, whatever becomes of its turn and of its
 * session. Only people remove it.
 */
export class PendingPrompts {
  readonly #queues = new Map<string, readonly WaitingPrompt[]>()
  /** Prompts of people that agents have received, until the stored transcript holds them. */
  readonly #handedOver = new Map<string, readonly WaitingPrompt[]>()
  readonly #options: PendingPromptsOptions

  constructor(options: PendingPromptsOptions) {
    this.#options = options
  }

  list({ sessionId }: { sessionId: string }): PendingPrompt[] {
    return this.#readOfPeople(sessionId).map(describePrompt)
  }

  /**
   * The prompts that the stored transcript does not hold yet, in their order. A crash loses them, unless the caller keeps
   * them.
   */
  listUnstored({ sessionId }: { sessionId: string }): PendingPrompt[] {
    return [...(this.#handedOver.get(sessionId) ?? []).map(describePrompt), ...this.list({ sessionId })]
  }

  /** Answers `updated` false when the prompt does not wait any more. */
  update(input: PromptReference & Partial<Pick<PendingPrompt, 'prompt' | 'delivery'>>): {
    prompts: PendingPrompt[]
    updated: boolean
  } {
    const { sessionId, promptId, prompt, delivery } = input
    if (prompt !== undefined) requirePrompt(prompt)
    const queue = this.#read(sessionId)
    const updated = queue.some(({ id }) => id === promptId)
    if (updated) {
      const change = { ...(prompt !== undefined && { prompt }), ...(delivery && { delivery }) }
      this.#write(
        sessionId,
        queue.map((queued) => (queued.id === promptId ? { ...queued, ...change } : queued)),
      )
      if (delivery === 'steer') this.#options.onSteer(sessionId)
    }
    return { prompts: this.list({ sessionId }), updated }
  }

  steer({ sessionId, promptId }: PromptReference): { prompts: PendingPrompt[]; updated: boolean } {
    return this.update({ sessionId, promptId, delivery: 'steer' })
  }

  delete({ sessionId, promptId }: PromptReference): { prompts: PendingPrompt[] } {
    const queue = this.#read(sessionId)
    const deleted = queue.filter(({ id }) => id === promptId)
    if (deleted.length > 0)
      this.#write(
        sessionId,
        queue.filter((prompt) => !deleted.includes(prompt)),
      )
    deleted.forEach(endUnbegun)
    return { prompts: this.list({ sessionId }) }
  }

  /** Changes nothing when the queue is no longer the one that the caller saw. */
  reorder(input: { sessionId: string; expectedOrder: readonly string[]; orderedIds: readonly string[] }): {
    prompts: PendingPrompt[]
  } {
    const { sessionId, expectedOrder, orderedIds } = input
    const queue = this.#readOfPeople(sessionId)
    const ordered = [...new Set(orderedIds)].flatMap((id) => queue.filter((queued) => queued.id === id))
    const isUnchanged = queue.map(({ id }) => id).join() === expectedOrder.join()
    if (isUnchanged && ordered.length === queue.length) {
      this.#write(sessionId, [...ordered, ...this.#readOfApplication(sessionId)])
    }
    return { prompts: this.list({ sessionId }) }
  }

  add(sessionId: string, prompt: Omit<WaitingPrompt, 'id'>): void {
    const promptId = crypto.randomUUID()
    this.#write(sessionId, [...this.#read(sessionId), withClientId({ ...prompt, id: promptId })])
    const withdraw = () => void this.delete({ sessionId, promptId })
    if (prompt.signal?.aborted) withdraw()
    else prompt.signal?.addEventListener('abort', withdraw, { once: true })
  }

  /** Makes these what people have written to a session that is not live. There is no running agent that could be steered. */
  restore({ sessionId, prompts }: { sessionId: string; prompts: readonly PendingPrompt[] }): void {
    const restored = prompts.map(({ images, ...prompt }) =>
      withClientId({ ...prompt, userImages: images, delivery: 'queue' }),
    )
    const isUnchanged = isDeepStrictEqual(restored.map(describePrompt), this.list({ sessionId }))
    if (!isUnchanged) this.#write(sessionId, [...restored, ...this.#readOfApplication(sessionId)])
  }

  /** Whether nothing waits, of people or of the application. */
  isEmpty({ sessionId }: { sessionId: string }): boolean {
    return !this.#queues.has(sessionId)
  }

  /** Takes what is meant for the running agent. */
  consumeSteer(sessionId: string): WaitingPrompt | undefined {
    return this.#deliver(sessionId, this.#findSteer(sessionId), 'steer')
  }

  /** Takes what a person wrote for a later turn, since the running one is kept open. */
  consumeNext(sessionId: string): WaitingPrompt | undefined {
    return this.#deliver(sessionId, this.#readOfPeople(sessionId)[0], 'steer')
  }

  /** Takes the prompt of the next turn. One that came too late for the agent goes first. */
  takeNext(sessionId: string): WaitingPrompt | undefined {
    const next = this.#findSteer(sessionId) ?? this.#readOfPeople(sessionId)[0] ?? this.#read(sessionId)[0]
    return this.#deliver(sessionId, next, 'queue')
  }

  /** Forgets the prompts that are among the messages of the stored transcript. */
  settle(sessionId: string, stored: readonly ProviderMessage[]): void {
    const { missing } = this.#compareHandedOver(sessionId, stored)
    this.#keepHandedOver(sessionId, missing)
  }

  /** Puts the prompts back into the queue that were taken for the agent and are not in its conversation. */
  takeBack(sessionId: string, conversation: readonly ProviderMessage[]): void {
    const { known, missing } = this.#compareHandedOver(sessionId, conversation)
    this.#keepHandedOver(sessionId, known)
    if (missing.length > 0) this.#write(sessionId, [...missing, ...this.#read(sessionId)])
  }

  /** Drops what waits, since a person wants it or the session is gone. */
  clear({ sessionId }: { sessionId: string }): void {
    const queue = this.#read(sessionId)
    if (queue.length > 0) this.#write(sessionId, [])
    queue.forEach(endUnbegun)
  }

  /** Drops the turns that the application has queued. They are not meant for a later start of the session. */
  clearOfApplication(sessionId: string): void {
    const queue = this.#readOfApplication(sessionId)
    if (queue.length > 0) this.#write(sessionId, this.#readOfPeople(sessionId))
    queue.forEach(endUnbegun)
  }

  #findSteer(sessionId: string): WaitingPrompt | undefined {
    return this.#read(sessionId).find(({ delivery }) => delivery === 'steer')
  }

  /** `delivery` says where the prompt has really gone, whatever was planned for it. */
  #deliver(sessionId: string, prompt: WaitingPrompt | undefined, delivery: PromptDelivery): WaitingPrompt | undefined {
    if (!prompt) return undefined
    const rest = this.#read(sessionId).filter((queued) => queued !== prompt)
    const isFromPerson = !isOfApplication(prompt)
    if (isFromPerson) this.#keepHandedOver(sessionId, [...(this.#handedOver.get(sessionId) ?? []), prompt])
    this.#write(sessionId, rest, isFromPerson ? describePrompt({ ...prompt, delivery }) : undefined)
    return prompt
  }

  #compareHandedOver(sessionId: string, messages: readonly ProviderMessage[]) {
    const handedOver = this.#handedOver.get(sessionId) ?? []
    const ids = new Set(handedOver.length > 0 ? messages.map(({ metadata }) => metadata?.clientMessageId) : [])
    const isKnown = ({ clientMessageId }: WaitingPrompt) => ids.has(clientMessageId)
    return { known: handedOver.filter(isKnown), missing: handedOver.filter((prompt) => !isKnown(prompt)) }
  }

  #keepHandedOver(sessionId: string, prompts: readonly WaitingPrompt[]): void {
    if (prompts.length > 0) this.#handedOver.set(sessionId, prompts)
    else this.#handedOver.delete(sessionId)
  }

  #readOfPeople(sessionId: string): WaitingPrompt[] {
    return this.#read(sessionId).filter((prompt) => !isOfApplication(prompt))
  }

  #readOfApplication(sessionId: string): WaitingPrompt[] {
    return this.#read(sessionId).filter(isOfApplication)
  }

  #read(sessionId: string): readonly WaitingPrompt[] {
    return this.#queues.get(sessionId) ?? []
  }

  #write(sessionId: string, queue: readonly WaitingPrompt[], delivered?: PendingPrompt): void {
    if (queue.length > 0) this.#queues.set(sessionId, queue)
    else this.#queues.delete(sessionId)
    this.#options.onChange(sessionId, this.list({ sessionId }), delivered)
  }
}

/** By this id, the message is found in the conversation later. */
function withClientId(prompt: WaitingPrompt): WaitingPrompt {
  return { ...prompt, clientMessageId: prompt.clientMessageId ?? prompt.id }
}

function isOfApplication({ label }: WaitingPrompt): boolean {
  return label !== undefined
}

function endUnbegun({ onEnd }: WaitingPrompt): void {
  onEnd?.({ finishReason: 'aborted', neverBegan: true, text: '', usage: { inputTokens: 0, outputTokens: 0 } })
}

function describePrompt({
  id,
  prompt,
  delivery,
  userImages,
  attachments,
  clientMessageId,
}: WaitingPrompt): PendingPrompt {
  return {
    id,
    prompt,
    delivery,
    ...(userImages && { images: [...userImages] }),
    ...(attachments && { attachments: [...attachments] }),
    ...(clientMessageId && { clientMessageId }),
  }
}
