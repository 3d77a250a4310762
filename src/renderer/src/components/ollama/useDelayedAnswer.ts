import { formatError } from '@loomdesk/engine-shared/browser'
import { useEffect, useEffectEvent, useState } from 'react'

/** So long nothing has to change before a registry is asked. */
const DEBOUNCE_MS = 500

type DelayedAnswer<Value> = { key: string } & (
  | { value: Value; error?: undefined }
  | { value?: undefined; error: string }
)

/**
 * The last answer to what somebody types, with the `key` that it belongs to. Nothing is asked without a key, and what has
 * changed before its answer came gets none.
 */
export function useDelayedAnswer<Value>(
  key: string | undefined,
  ask: () => Promise<Value>,
): DelayedAnswer<Value> | undefined {
  const [answer, setAnswer] = useState<DelayedAnswer<Value>>()
  const request = useEffectEvent(ask)
  useEffect(() => {
    if (key === undefined) return undefined
    let isCurrent = true
    const take = (next: DelayedAnswer<Value>) => isCurrent && setAnswer(next)
    const timer = setTimeout(() => {
      request().then(
        (value) => take({ key, value }),
        (error: unknown) => take({ key, error: formatError(error) }),
      )
    }, DEBOUNCE_MS)
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [key])
  return answer
}
