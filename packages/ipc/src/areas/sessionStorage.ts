import type { RemoteScope } from '@loomdesk/access'
import { z } from 'zod'
import { channel, LOCAL, type ChannelArea } from '../contract.ts'

/** What a session takes on the disk, in bytes. */
export interface SessionStorageEntry {
  sessionId: string
  /** Absent when nobody knows it any more. */
  title?: string
  /** The conversation, unless it is archived. */
  transcriptBytes: number
  /** All else that it keeps, such as the output of its tools. */
  artifactBytes: number
  totalBytes: number
  /** Only its files are left: the session itself was deleted. */
  orphan: boolean
  /** How long its agents have worked. */
  durationMs: number
  /** They have worked longer: not all of its turns are known. */
  truncated: boolean
}

export interface StorageDeletionFailure {
  sessionId: string
  /** Why, in words that may carry a translation. */
  error: string
  /** The session is gone, and the next start removes what is left of it. */
  isPending: boolean
}

export interface StorageDeletion {
  /** The sessions of which nothing is left. */
  deleted: string[]
  freedBytes: number
  failures: StorageDeletionFailure[]
}

export const sessionStorageChannels = {
  /** The largest first, archived ones included. */
  'session:storageList': channel({ permission: LOCAL, remote: 'sessions:list' }, z.undefined()).answers<
    SessionStorageEntry[]
  >(),
  /** Deletes sessions as "session:delete" does, and folders that deleted ones have left. The copies of projects stay. */
  'session:storageDelete': channel(
    {
      permission: 'project:archive',
      remote: ({ sessionIds }) => sessionIds.map((id): RemoteScope => `session:${id}:write`),
    },
    z.strictObject({ sessionIds: z.array(z.string().min(1)) }),
  ).answers<StorageDeletion>(),
} satisfies ChannelArea<'session'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof sessionStorageChannels> {}
}
