import { constants } from 'node:fs'
import { open } from 'node:fs/promises'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'

/**
 * Reads a file. Empty where there is none, or something else in its place. A caller that writes it back needs all of
 * it, without `maxBytes`.
 */
export async function readMemoryText(path: string, maxBytes = Infinity): Promise<string> {
  try {
    // A pipe would keep its reader waiting until somebody writes. Windows knows neither.
    await using file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
    const stats = await file.stat()
    if (!stats.isFile()) return ''
    if (stats.size <= maxBytes) return await file.readFile('utf8')
    const { buffer, bytesRead } = await file.read(Buffer.alloc(maxBytes))
    return buffer.toString('utf8', 0, bytesRead)
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT', 'ENOTDIR', 'ENXIO')) throw error
    return ''
  }
}
