import { readFile } from 'node:fs/promises'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'

/** Empty for a file that is not there. */
export async function readMemoryText(path: string): Promise<string> {
  try {
    return await readFile(path, 'utf8')
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT', 'ENOTDIR')) throw error
    return ''
  }
}
