import { useEffect, useState } from 'react'
import { invoke } from '../../ipc/index.ts'

/** The files that somebody can mean, the likeliest first. The last answer stays until there is a new one. */
export function useFoundFiles(sessionId: string, query: string, limit: number): readonly string[] | undefined {
  const [paths, setPaths] = useState<readonly string[]>()
  useEffect(() => {
    let isCurrent = true
    invoke('fs:glob', { sessionId, query, limit }).then(
      (found) => isCurrent && setPaths(found),
      () => isCurrent && setPaths([]),
    )
    return () => {
      isCurrent = false
    }
  }, [sessionId, query, limit])
  return paths
}
