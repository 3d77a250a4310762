import { z } from 'zod'
import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'

const search = {
  query: z.string(),
  limit: z.number().int().positive().max(100).optional(),
}

/** Relative to the folder in which the session's agent works, with "/", or absolute. */
const place = { sessionId: z.string().min(1), path: z.string() }

const toRead = {
  permission: LOCAL,
  remote: (request: { sessionId: string }) => [...ofSession('read')(request), 'files:read' as const],
}

const readingIn = (place: { sessionId: string } | { folder: string }) =>
  'sessionId' in place ? toRead.remote(place) : ['files:read' as const]

/** How a text stands in its file. */
export const TextEncoding = z.strictObject({
  name: z.enum(['utf-8', 'utf16le', 'latin1']),
  /** Whether a byte-order mark comes before the text. */
  bom: z.boolean(),
})
export type TextEncoding = z.infer<typeof TextEncoding>

export interface FileReading {
  /** Without its byte-order mark. Empty when it is `binary`. */
  content: string
  /** The file is too large, and this is only its beginning. */
  truncated: boolean
  /** This is as much as a person reads at first, and the whole text can be had as well. */
  isBeginning?: true
  binary: boolean
  encoding: TextEncoding
  /** Tells whether the file is still the same. */
  digest: string
  /** Nobody may write it from here. */
  isReadOnly?: true
}

export interface FolderEntry {
  name: string
  /** Relative to the session's folder, with "/". */
  path: string
  isFolder: boolean
}

export interface ImagePreview {
  dataUrl: string
  mediaType: string
  bytes: number
}

/** What has changed on the disk. With "rescan", anything may have. */
export interface FilesChange {
  changes: readonly { path: string; kind: 'added' | 'changed' | 'removed' }[] | 'rescan'
}

export const fsChannels = {
  /** Finds files by name in a session's workspace, or in the folder of a session to be. Answers paths relative to it. */
  'fs:glob': channel(
    {
      permission: LOCAL,
      remote: readingIn,
    },
    z.union([
      z.strictObject({ sessionId: z.string().min(1), ...search }),
      z.strictObject({ folder: z.string().min(1), ...search }),
    ]),
  ).answers<string[]>(),
  /** Answers the paths of the files that a conversation names, in that order, and null for what names none. */
  'fs:locate': channel(toRead, SessionInput.extend({ names: z.array(z.string().min(1)).max(1000) })).answers<
    (string | null)[]
  >(),
  /** Lists one folder of a session's workspace: folders first, then files. The path "" is the workspace itself. */
  'fs:tree': channel(toRead, z.strictObject(place)).answers<FolderEntry[]>(),
  /**
   * With `beginning`, the answer to a long text comes at once and holds its first lines. A file whose digest is still `known`
   * comes without its content.
   */
  'fs:read': channel(
    toRead,
    z.strictObject({ ...place, beginning: z.literal(true).optional(), known: z.string().optional() }),
  ).answers<FileReading>(),
  /** A picture of a session's workspace, or in a folder that is in use. Every other file is refused. */
  'fs:readAttachment': channel(
    { permission: LOCAL, remote: readingIn },
    z.union([z.strictObject(place), z.strictObject({ folder: z.string().min(1), path: z.string() })]),
  ).answers<ImagePreview>(),
  /**
   * Saves a file, unless it is no longer the one that was read: `digest` is what `fs:read` answered, or null for a file that
   * is not there. Answers its new digest.
   */
  'fs:write': channel(
    { permission: LOCAL, remote: (request) => [...ofSession('write')(request), 'files:read'] },
    z.strictObject({
      ...place,
      content: z.string(),
      encoding: TextEncoding,
      digest: z.string().nullable(),
    }),
  ).answers<{ digest: string }>(),
  /**
   * Asks for the event "files-changed" of the session that the interface shows, in place of the one before. It comes once by
   * itself, with "rescan".
   */
  'fs:follow': channel(toRead, SessionInput).answers<void>(),
} satisfies ChannelArea<'fs'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof fsChannels> {}
  interface SessionEventPayloads {
    'files-changed': FilesChange
  }
}
