import { captureSdkError, getToolContextTelemetry, type AgentToolContext } from '@loomdesk/engine-shared'
import type { FileWriteOptions } from './confinePath.ts'

/** Tells the host which files a call changed. */
export async function announceChanges(
  onFilesChanged: FileWriteOptions['onFilesChanged'],
  paths: string[],
  cwd: string,
  context: AgentToolContext,
): Promise<void> {
  try {
    await onFilesChanged?.(paths, cwd, context)
  } catch (error) {
    // The change itself is made, and a model that is told of a failure would make it again.
    captureSdkError(getToolContextTelemetry(context.metadata), {
      component: 'core',
      operation: 'files.announce_changes',
      error,
      severity: 'warn',
      handled: true,
    })
  }
}
