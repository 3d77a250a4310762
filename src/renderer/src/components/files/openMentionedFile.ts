import type { Workbench } from '../../contributions/index.ts'
import { readFileMention } from '../ui/fileMention.ts'
import { locateFile } from '../ui/mentionedFiles.ts'
import { openWorkspaceFile } from './useWorkspaceFiles.ts'

/** Opens a file as the conversation names it, with a line where it names one. */
export async function openMentionedFile(workbench: Workbench, sessionId: string, mention: string): Promise<void> {
  const { name, line } = readFileMention(mention)
  openWorkspaceFile(workbench, sessionId, await locateFile(sessionId, name), line)
}
