import { Store, storePerKey } from '../../store/index.ts'

/** What the tab "code" shows: what the agent has changed, or the files themselves. */
export type CodeSide = 'changes' | 'files'

export const codeSideOf = storePerKey<CodeSide>(() => new Store<CodeSide>('changes'))

export function showCodeSide(sessionId: string, side: CodeSide): void {
  codeSideOf(sessionId).set(side)
}
