import { renameSync, writeFileSync } from 'node:fs'

/** Whoever reads the file finds the old text or the new one, and never a part. */
export function replaceText(file: string, text: string, mode?: number): void {
  writeFileSync(`${file}.new`, text, { mode })
  renameSync(`${file}.new`, file)
}
