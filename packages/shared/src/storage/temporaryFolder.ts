import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { processExists } from './processIdentity.ts'

const PREFIX = 'loomdesk-work-'

let leftoversRemoved: Promise<void> | undefined

/** Lends a folder to some work. Those of processes that were killed meanwhile go with the first one that is lent here. */
export async function withTemporaryFolder<T>(work: (folder: string) => Promise<T>): Promise<T> {
  leftoversRemoved ??= removeLeftovers().catch(() => {})
  const folder = await mkdtemp(join(tmpdir(), `${PREFIX}${process.pid}-`))
  try {
    return await work(folder)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

async function removeLeftovers(): Promise<void> {
  for (const name of await readdir(tmpdir())) {
    if (!name.startsWith(PREFIX) || processExists(Number.parseInt(name.slice(PREFIX.length), 10))) continue
    // The folder may belong to another user.
    await rm(join(tmpdir(), name), { recursive: true, force: true }).catch(() => {})
  }
}
