/*
 * Fetches the conversation as JSON through ipc, decodes its base64 content and passes it to
 * saveFile, together with a notice built from the two counts of what was excluded.
 */
import { i18n } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { decodeBase64 } from '../ui/base64.ts'
import { saveFile } from '../ui/index.ts'

/** Saves the conversation as a file, and says what is missing in it. */
export async function exportConversation(sessionId: string): Promise<void> {
  const exported = await invoke('session:export', { sessionId, format: 'json' })
  const { filename, mimeType, contentBase64, excludedArtifactCount: files, excludedPictureCount: pictures } = exported
  // A count of zero gives false and is dropped. One picture and two files give “1 picture was left
  // out. 2 files are only named.”
  const missing = [
    pictures > 0 && i18n.t('conversationExport.pictures', { count: pictures }),
    files > 0 && i18n.t('conversationExport.files', { count: files }),
  ].filter((text) => text !== false)
  await saveFile(filename, decodeBase64(contentBase64), mimeType, {
    title: i18n.t('conversationExport.exported'),
    description: missing.join(' ') || i18n.t('conversationExport.complete'),
  })
}
