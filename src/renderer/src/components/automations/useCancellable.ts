import { raceWithAbort } from '@loomdesk/engine-shared/browser'
import { useEffect, useRef, useState } from 'react'

/** For work that the main process cannot stop: once the person has cancelled it or left, its answer counts no more. */
export function useCancellable<Kind extends string>() {
  const [work, setWork] = useState<Kind>()
  const controller = useRef<AbortController>(undefined)
  useEffect(() => () => controller.current?.abort(), [])
  /** Answers nothing when it was cancelled. */
  const run = async <Answer>(kind: Kind, begin: () => Promise<Answer>): Promise<Answer | undefined> => {
    const { signal } = (controller.current = new AbortController())
    setWork(kind)
    try {
      return await raceWithAbort(begin(), signal)
    } catch (error) {
      if (signal.aborted) return undefined
      throw error
    } finally {
      setWork(undefined)
    }
  }
  return { work, run, cancel: () => controller.current?.abort() }
}
