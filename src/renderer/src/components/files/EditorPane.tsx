import { useEffect } from 'react'
import { useWorkbench } from '../../contributions/index.ts'
import { closeFile } from './closeFile.ts'
import { documentOf } from './fileDocuments.ts'
import { FilePane } from './FilePane.tsx'

/** One file of a session's folder: its text to be changed, its picture, or why it shows neither. */
export function EditorPane({ sessionId, path }: { sessionId: string; path: string }) {
  const workbench = useWorkbench()
  const document = documentOf(sessionId, path)
  useEffect(() => {
    // Where packages and built files lie, nobody watches for changes.
    if (document.getState().kind !== 'reading') void document.refresh()
  }, [document])
  return <FilePane document={document} path={path} onClose={() => closeFile(workbench, sessionId, path)} />
}
