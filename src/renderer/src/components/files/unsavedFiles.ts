import { useEffect, useState } from 'react'

/** The paths of a session's files with texts that were not saved. */
export async function listUnsavedFiles(sessionId: string): Promise<readonly string[]> {
  try {
    const { listFileDraftsOf } = await import('./fileDrafts.ts')
    return await listFileDraftsOf(sessionId)
  } catch {
    // Where the page may store nothing, nothing is known.
    return []
  }
}

/** The files that are not saved at the moment when the component appears, such as a question about them. */
export function useUnsavedFiles(sessionId: string): readonly string[] {
  const [paths, setPaths] = useState<readonly string[]>([])
  useEffect(() => {
    let isCurrent = true
    void listUnsavedFiles(sessionId).then((found) => isCurrent && setPaths(found))
    return () => {
      isCurrent = false
    }
  }, [sessionId])
  return paths
}
