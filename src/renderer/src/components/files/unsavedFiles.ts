import { useEffect, useState } from 'react'

/** The paths of a session's files with texts that were not saved, as they are when a question about them is asked. */
export function useUnsavedFiles(sessionId: string): readonly string[] {
  const [paths, setPaths] = useState<readonly string[]>([])
  useEffect(() => {
    let isCurrent = true
    const read = async () => {
      const { listFileDraftsOf } = await import('./fileDrafts.ts')
      const found = await listFileDraftsOf(sessionId)
      if (isCurrent) setPaths(found)
    }
    // Where the page may store nothing, nothing is known.
    read().catch(() => {})
    return () => {
      isCurrent = false
    }
  }, [sessionId])
  return paths
}
