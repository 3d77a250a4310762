import { formatError } from '@loomdesk/engine-shared/browser'
import { useRef, useState } from 'react'

/** Does what a person asks for, one thing at a time, so that a double click does it once. `error` says why the last failed. */
export function useAttempt() {
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string>()
  const isUnderWay = useRef(false)
  /** Answers whether it has worked. */
  const attempt = async (work: () => Promise<unknown>): Promise<boolean> => {
    if (isUnderWay.current) return false
    isUnderWay.current = true
    setBusy(true)
    setError(undefined)
    try {
      await work()
      return true
    } catch (failure) {
      setError(formatError(failure))
      return false
    } finally {
      isUnderWay.current = false
      setBusy(false)
    }
  }
  return { isBusy, error, attempt }
}
