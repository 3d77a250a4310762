import { lstatSync, type Stats } from 'node:fs'
import { hasErrorCode } from './errorCode.ts'

/** Answers what lies at a path, links not followed. Nothing also where one of its folders has become a file. */
export function lstatIfPresent(path: string): Stats | undefined {
  try {
    return lstatSync(path)
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR')) return undefined
    throw error
  }
}
