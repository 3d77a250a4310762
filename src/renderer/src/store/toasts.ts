import { formatError } from '@loomdesk/engine-shared/browser'
import { Store } from './store.ts'

export interface Toast {
  id: number
  title: string
  description?: string
  /** What the person can do about it, such as taking it back. */
  action?: { label: string; run(): void }
  /** 6 seconds unless given. */
  durationMs?: number
}

/** One list for the whole page: anything may raise a toast, components or not. */
export const toastStore = new Store<readonly Toast[]>([])
let lastId = 0

/** Shows a short message and answers its id. */
export function pushToast(toast: Omit<Toast, 'id'>): number {
  const id = ++lastId
  toastStore.set([...toastStore.getState(), { ...toast, id }])
  return id
}

export function dismissToast(id: number): void {
  toastStore.set(toastStore.getState().filter((toast) => toast.id !== id))
}

/** Tells the person when the work has failed, and why. */
export async function tellFailure(work: Promise<unknown>, title: string): Promise<void> {
  try {
    await work
  } catch (error) {
    pushToast({ title, description: formatError(error) })
  }
}
