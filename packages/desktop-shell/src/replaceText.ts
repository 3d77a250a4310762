import { renameSync, writeFileSync } from 'node:fs'

/** Replaces a file atomically: readers find the old text or the new one. */
export function replaceText(file: string, text: string, mode?: number): void {
  writeFileSync(`${file}.new`, text, { mode })
  renameSync(`${file}.new`, file)
}
