import { forgetDocument } from './fileDocument.ts'
import { removeOpenFile } from './openFiles.ts'

export function closeFile(sessionId: string, path: string): void {
  removeOpenFile(sessionId, path)
  forgetDocument(sessionId, path)
}
