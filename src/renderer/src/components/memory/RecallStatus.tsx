/*
 * Asks for the memory status of the selected session and puts it into one sentence, with a second
 * one if the memory is loaded. Without a session or an answer it draws nothing.
 */
import type { MemoryRuntimeStatus } from '@loomdesk/ipc/areas/memory'
import { useEffect, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { useSelectedSession } from '../sessions/index.ts'

/** What the open session has had of its project's memory. */
export function RecallStatus({ load }: { load: boolean }) {
  const { t } = useTranslation()
  const sessionId = useSelectedSession()?.id
  const [status, setStatus] = useState<MemoryRuntimeStatus>()
  useEffect(() => {
    if (!sessionId) return undefined
    // A new session or load value starts another request while the former may still be under way.
    // The cleanup marks the former as outdated, so its late answer cannot replace the newer one.
    let isCurrent = true
    // The rest of the settings works without it.
    invoke('memory:status', { sessionId, load })
      .then((answer) => isCurrent && setStatus(answer))
      .catch(() => {})
    return () => {
      isCurrent = false
    }
  }, [sessionId, load])
  if (!status) return null
  const { lastRecallMs, injected, loaded, files, bytes } = status
  return (
    <p className="text-secondary text-pretty text-muted">
      {lastRecallMs === null
        ? t('memory.statusNothing')
        : t('memory.status', { count: injected, seconds: (lastRecallMs / 1000).toFixed(1) })}
      {loaded && ` ${t('memory.statusLoaded', { count: files, size: Math.ceil(bytes / 1024) })}`}
    </p>
  )
}
