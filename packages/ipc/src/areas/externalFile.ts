import { z } from 'zod'
import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'
import {
  type DocumentBytes,
  type DocumentReading,
  type Sheet,
  SheetChanges,
  type WordPreview,
  type WrittenDocument,
} from './documents.ts'

/** The id is known until the application ends. Then "external_file_not_open" begins the answer's message. */
const FileInput = SessionInput.extend({ fileId: z.string().min(1) })
const expectedDigest = z.string().optional()

const reading = { permission: LOCAL, remote: ofSession('read') }
const writing = { permission: LOCAL, remote: ofSession('write') }

/**
 * Files outside of all documents that an agent has opened for the person. What the session's rules say of them is asked each
 * time. They answer like the channels of documents.
 */
export const externalFileChannels = {
  'externalFile:read': channel(reading, FileInput).answers<DocumentReading>(),
  'externalFile:readBinary': channel(reading, FileInput).answers<Omit<DocumentBytes, 'path'>>(),
  'externalFile:readWord': channel(reading, FileInput).answers<WordPreview>(),
  'externalFile:readSpreadsheet': channel(reading, FileInput).answers<{
    sheets: Sheet[]
    digest: string
    isReadOnly?: true
  }>(),
  'externalFile:write': channel(
    writing,
    FileInput.extend({ content: z.string(), expectedDigest }),
  ).answers<WrittenDocument>(),
  'externalFile:writeSpreadsheet': channel(
    writing,
    FileInput.extend({ sheets: z.array(SheetChanges), expectedDigest }),
  ).answers<WrittenDocument>(),
  /** Shows it in the system's file manager. */
  'externalFile:reveal': channel({ permission: LOCAL, remote: 'local-only' }, FileInput).answers<void>(),
} satisfies ChannelArea<'externalFile'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof externalFileChannels> {}
}
