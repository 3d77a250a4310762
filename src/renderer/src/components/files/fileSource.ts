import type { FileReading, TextEncoding } from '@loomdesk/ipc/areas/fs'
import { invoke } from '../../ipc/index.ts'

/** Where an open file is read and written. */
export interface FileSource {
  /** What the file belongs to. With the path, it tells the file from all others, also after a restart. */
  readonly owner: string
  readonly path: string
  read(how?: ReadingOptions): Promise<FileReading>
  /** Answers a data address. It fails for a file that is no picture. */
  readPicture(): Promise<string>
  /** Replaces the file with that digest, or creates one when it is null. */
  write(text: { content: string; encoding: TextEncoding; digest: string | null }): Promise<{ digest: string }>
}

export interface ReadingOptions {
  /** Of a long text, the first lines are enough. */
  beginning?: true
  /** A file that still has this digest comes without its content. */
  known?: string
}

/** A file of a session's folder. */
export function sessionFile(sessionId: string, path: string): FileSource {
  const place = { sessionId, path }
  return {
    owner: sessionId,
    path,
    read: (how) => invoke('fs:read', { ...place, ...how }),
    readPicture: async () => (await invoke('fs:readAttachment', place)).dataUrl,
    write: (text) => invoke('fs:write', { ...place, ...text }),
  }
}
