import { useLayoutEffect, useRef, useState } from 'react'

/** The same functions as long as the component lives, which do what its last drawing says. Rows that get them can rest. */
export function useStableHandlers<Handlers extends object>(handlers: Handlers): Handlers {
  const latest = useRef(handlers)
  useLayoutEffect(() => {
    latest.current = handlers
  })
  const [stable] = useState(() => {
    const call = (name: string, args: unknown[]) =>
      (latest.current as Record<string, (...args: unknown[]) => unknown>)[name]!(...args)
    return Object.fromEntries(
      Object.keys(handlers).map((name) => [name, (...args: unknown[]) => call(name, args)]),
    ) as Handlers
  })
  return stable
}
