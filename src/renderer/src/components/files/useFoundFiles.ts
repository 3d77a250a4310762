import { useEffect, useState } from 'react'
import { invoke } from '../../ipc/index.ts'

/** Where files are looked for: where a session works, or in a folder without one. */
export type FilePlace = { sessionId: string } | { folder: string }

/** The files that somebody can mean, the likeliest first. The last answer stays until there is a new one. */
export function useFoundFiles(place: FilePlace, query: string, limit: number): readonly string[] | undefined {
  const [paths, setPaths] = useState<readonly string[]>()
  const key = JSON.stringify(place)
  useEffect(() => {
    let isCurrent = true
    invoke('fs:glob', { ...(JSON.parse(key) as FilePlace), query, limit }).then(
      (found) => isCurrent && setPaths(found),
      () => isCurrent && setPaths([]),
    )
    return () => {
      isCurrent = false
    }
  }, [key, query, limit])
  return paths
}
