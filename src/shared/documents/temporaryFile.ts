export const TEMPORARY_DIRECTORY = '.loom-temporary'
const TEMPORARY_LIFETIME = 24 * 60 * 60 * 1000

/** Names when a batch was made, in milliseconds, and tells it from others. */
const batchPattern = /^(\d{13})-[\da-f-]{36}$/

/** Recognizes a file that an agent has handed over for a day, by its path in a library of documents. */
export function temporaryFile(path: string): { name: string; expiresAt: number } | null {
  const [folder, batch = '', name, ...more] = path.split('/')
  const expiresAt = batchExpiry(batch)
  if (folder !== TEMPORARY_DIRECTORY || expiresAt === undefined || !name || more.length > 0) return null
  return { name, expiresAt }
}

/** When the files of a batch expire, by the name of its folder. Undefined for the name of any other folder. */
export function batchExpiry(batch: string): number | undefined {
  const [, createdAt] = batchPattern.exec(batch) ?? []
  return createdAt === undefined ? undefined : Number(createdAt) + TEMPORARY_LIFETIME
}
