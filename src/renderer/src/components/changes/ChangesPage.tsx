import { useWorkspaceFiles } from '../files/useWorkspaceFiles.ts'
import { ChangesView } from './ChangesView.tsx'

/** The changes in the folder of a session, from where people get to its files. */
export function ChangesPage({ sessionId }: { sessionId: string }) {
  const { openFile } = useWorkspaceFiles(sessionId)
  return <ChangesView sessionId={sessionId} onOpenFile={openFile} />
}
