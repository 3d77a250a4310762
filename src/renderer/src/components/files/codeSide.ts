import { Store, storePerKey } from '../../store/index.ts'
import { openFilesOf } from './openFiles.ts'

/** What the tab "code" shows: what the agent has changed, or the files themselves. */
export type CodeSide = 'changes' | 'files'

export const codeSideOf = storePerKey((sessionId) => {
  // With open files, the panel begins with them.
  const hasOpenFiles = openFilesOf(sessionId).getState().paths.length > 0
  return new Store<CodeSide>(hasOpenFiles ? 'files' : 'changes')
})

export function showCodeSide(sessionId: string, side: CodeSide): void {
  codeSideOf(sessionId).set(side)
}
