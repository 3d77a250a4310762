import { formatError } from '@loomdesk/engine-shared/browser'

export interface Toast {
  id: number
  title: string
  description?: string
  /** 6 seconds unless given. */
  durationMs?: number
}

// One list for the whole page: anything may raise a toast, components or not.
let toasts: readonly Toast[] = []
let lastId = 0
const listeners = new Set<() => void>()

/** Shows a short message and answers its id. */
export function pushToast(toast: Omit<Toast, 'id'>): number {
  const id = ++lastId
  replace([...toasts, { ...toast, id }])
  return id
}

export function dismissToast(id: number): void {
  replace(toasts.filter((toast) => toast.id !== id))
}

/** Tells the person when the work has failed, and why. */
export async function tellFailure(work: Promise<unknown>, title: string): Promise<void> {
  try {
    await work
  } catch (error) {
    pushToast({ title, description: formatError(error) })
  }
}

export const toastStore = {
  getSnapshot: () => toasts,
  subscribe(listener: () => void) {
    listeners.add(listener)
    return () => listeners.delete(listener)
  },
}

function replace(next: readonly Toast[]): void {
  toasts = next
  for (const listener of listeners) listener()
}
