import { AsyncLocalStorage } from 'node:async_hooks'

export class HookRecursionError extends Error {
  override readonly name = 'HookRecursionError'
  readonly code = 'HOOK_RECURSION_LIMIT'
  readonly correlationId: string
  readonly depth: number
  readonly maxDepth: number

  constructor(correlationId: string, depth: number, maxDepth: number) {
    super(`Hook recursion limit exceeded for correlation ${correlationId} at depth ${depth} (max ${maxDepth})`)
    this.correlationId = correlationId
    this.depth = depth
    this.maxDepth = maxDepth
  }
}

/** What the running code was started by. Calls side by side are no recursion, even for the same correlation. */
const around = new AsyncLocalStorage<readonly string[]>()

/** Runs hooks, unless these have started themselves again too often. */
export function withinHookDepth<T>(correlationId: string, maxDepth: number, work: () => Promise<T>): Promise<T> {
  const outer = around.getStore() ?? []
  const depth = outer.filter((id) => id === correlationId).length
  if (depth > maxDepth) return Promise.reject(new HookRecursionError(correlationId, depth, maxDepth))
  return around.run([...outer, correlationId], work)
}
