import { useEffect, useState } from 'react'
import { gatherSentences } from './listEndings.ts'
import type { GoneProjects } from './registry.ts'

/** What goes with projects and sessions that are about to be deleted, a sentence for each subject that knows of something. */
export function useProjectEndings(gone: GoneProjects): readonly string[] {
  const [endings, setEndings] = useState<readonly string[]>([])
  const key = JSON.stringify(gone)
  useEffect(() => {
    let isCurrent = true
    const named = JSON.parse(key) as GoneProjects
    const list = async () => {
      const sentences = await gatherSentences(({ endsWithProjects }) => endsWithProjects?.(named))
      if (isCurrent) setEndings(sentences)
    }
    void list()
    return () => {
      isCurrent = false
    }
  }, [key])
  return endings
}
