import { statSync } from 'node:fs'

/** Differs once the file has been written or replaced. Empty while there is none. */
export function readFileStamp(path: string): string {
  const stats = statSync(path, { throwIfNoEntry: false })
  return stats ? `${stats.mtimeMs} ${stats.size} ${stats.ino}` : ''
}
