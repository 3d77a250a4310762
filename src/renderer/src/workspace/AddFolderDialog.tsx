/*
 * Wraps the folder browser as a dialog that is open while mounted and hands the chosen folder to
 * `folders.add`.
 */
import type { DialogProps } from '../contributions/index.ts'
import { useFolders } from '../components/folders/index.ts'
import { FolderBrowser } from '../components/folders/FolderBrowser.tsx'

/** Puts a folder on the list. */
export function AddFolderDialog({ onClose }: DialogProps) {
  const folders = useFolders()
  return <FolderBrowser open onOpenChange={onClose} onSelect={folders.add} />
}
