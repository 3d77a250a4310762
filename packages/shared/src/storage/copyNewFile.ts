import { constants, writeFileSync } from 'node:fs'
import { copyFile, link } from 'node:fs/promises'
import { removeQuietly, renameOver, temporaryPath } from './durable.ts'
import { hasErrorCode } from './errorCode.ts'

/**
 * Copies a file to a place where there is none, and fails with "EEXIST" otherwise. Nobody finds half a copy there, whatever
 * becomes of this process meanwhile.
 */
export async function copyNewFile(source: string, target: string): Promise<void> {
  const temporary = temporaryPath(target)
  try {
    await copyFile(source, temporary, constants.COPYFILE_EXCL)
    await link(temporary, target).catch((error: unknown) => {
      // Memory cards and some shared folders know no second names.
      if (!hasErrorCode(error, 'EPERM', 'ENOTSUP', 'ENOSYS', 'EOPNOTSUPP')) throw error
      writeFileSync(target, '', { flag: 'wx' })
      renameOver(temporary, target)
    })
  } finally {
    removeQuietly(temporary)
  }
}
