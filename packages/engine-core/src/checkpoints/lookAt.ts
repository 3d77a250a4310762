import { lstatSync, type Stats } from 'node:fs'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'

/** What lies at a path, links not followed. Nothing also where one of its folders has become a file. */
export function lookAt(path: string): Stats | undefined {
  try {
    return lstatSync(path)
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR')) return undefined
    throw error
  }
}
