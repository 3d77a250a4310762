import type { BackgroundJobSummary } from '@loomdesk/ipc/areas/backgroundJob'
import { useEffect, useState } from 'react'
import { invoke } from '../../ipc/index.ts'
import { isRunning } from './sessionJobs.ts'

const POLL_MS = 1_000

/** What is read at first, and how much stays on screen. */
const SHOWN_BYTES = 64 * 1024

/** The end of a job's output, which grows with it. Undefined until it has been read. */
export function useJobLog(job: BackgroundJobSummary): { text?: string; isGone?: boolean } {
  const { jobId, sessionId } = job
  const runs = isRunning(job)
  const [log, setLog] = useState<{ text?: string; isGone?: boolean; next: number }>({ next: -SHOWN_BYTES })
  const { next } = log
  useEffect(() => {
    let isCurrent = true
    const read = async () => {
      try {
        const chunk = await invoke('backgroundJob:readLog', { jobId, sessionId, offset: next, limit: SHOWN_BYTES })
        if (!isCurrent) return
        const hasMore = chunk.nextOffset !== next
        if (hasMore)
          setLog(({ text = '' }) => ({ text: (text + chunk.text).slice(-SHOWN_BYTES), next: chunk.nextOffset }))
        else if (runs) timer = setTimeout(read, POLL_MS)
      } catch {
        if (isCurrent) setLog((last) => ({ ...last, isGone: true }))
      }
    }
    let timer = setTimeout(read, next < 0 ? 0 : POLL_MS / 4)
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [jobId, sessionId, next, runs])
  return log
}
