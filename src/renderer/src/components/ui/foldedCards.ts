import { readStorage, writeStorage } from '../../store/index.ts'

const keyOf = (title: string) => `loomdesk.settings.folded.${title}`

/** Whether the person has folded the card of that title, on this device. */
export function readFolded(title: string): boolean {
  return readStorage(keyOf(title)) !== null
}

export function saveFolded(title: string, isFolded: boolean): void {
  writeStorage(keyOf(title), isFolded ? 'yes' : null)
}
