import { homedir, userInfo } from 'node:os'
import { isAbsolute } from 'node:path'

/** The person's home, or nothing where the system knows none. Some containers set `HOME` to "~" or to nothing. */
export function resolveDefaultHomeDir(): string | undefined {
  const { HOME, USERPROFILE, HOMEDRIVE, HOMEPATH } = process.env
  const named = [homedir(), HOME, USERPROFILE, HOMEDRIVE && HOMEPATH && HOMEDRIVE.trim() + HOMEPATH.trim()]
  return named.map((path) => path?.trim() ?? '').find(isAbsolute) ?? readHomeOfAccount()
}

function readHomeOfAccount(): string | undefined {
  try {
    const { homedir: home } = userInfo()
    return isAbsolute(home) ? home : undefined
  } catch {
    // A container may run as a user that has no account.
    return undefined
  }
}
