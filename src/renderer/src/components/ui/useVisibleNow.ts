import { useEffect, useState } from 'react'

/** The time, in steps. A hidden window does not count, and shows the right time when it comes back. */
export function useVisibleNow(intervalMs: number, active = true): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (!active) return undefined
    const update = () => {
      if (!document.hidden) setNow(Date.now())
    }
    update()
    const timer = setInterval(update, intervalMs)
    document.addEventListener('visibilitychange', update)
    return () => {
      clearInterval(timer)
      document.removeEventListener('visibilitychange', update)
    }
  }, [intervalMs, active])
  return now
}
