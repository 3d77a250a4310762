import { z } from 'zod'
import { channel, LOCAL, type ChannelArea } from '../contract.ts'

/** A folder of the sidebar. */
export interface WorkspaceFolder {
  /** Absolute. */
  path: string
  name: string
  /** There is nothing in it on the disk, or it is gone. */
  diskEmpty: boolean
  isGone?: true
  /** Where its documents belong, there are some. */
  hasDocuments?: true
  docsPath?: string
  worktreesPath?: string
}

/** One step of the way to a folder on the disk. */
export interface FolderListing {
  path: string
  /** Null at the top of what may be looked at. */
  parent: string | null
  home: string
  /** The tops of the file systems. */
  drives: string[]
  folders: { name: string; path: string }[]
  /** Only when they were asked for. */
  files?: { name: string; path: string; sizeBytes: number }[]
}

const FolderInput = z.strictObject({ path: z.string().min(1) })

interface Folders {
  folders: WorkspaceFolder[]
}

export const folderChannels = {
  'folder:list': channel({ permission: LOCAL, remote: 'files:read' }, z.undefined()).answers<Folders>(),
  'folder:add': channel({ permission: LOCAL, remote: '*' }, FolderInput).answers<Folders>(),
  /** Takes it off the list. Nothing on the disk is touched. */
  'folder:remove': channel({ permission: LOCAL, remote: '*' }, FolderInput).answers<Folders>(),
  /** Null stands for the usual place. */
  'folder:setDocsPath': channel(
    { permission: LOCAL, remote: 'local-only' },
    FolderInput.extend({ docsPath: z.string().nullable() }),
  ).answers<Folders>(),
  'folder:setWorktreesPath': channel(
    { permission: LOCAL, remote: 'local-only' },
    FolderInput.extend({ worktreesPath: z.string().nullable() }),
  ).answers<Folders>(),
  /** Begins at the person's home when no path is given. Files are listed when their ending is named, as ".gguf". */
  'folder:browse': channel(
    { permission: LOCAL, remote: 'files:read' },
    z.strictObject({ path: z.string().optional(), fileEnding: z.string().startsWith('.').optional() }).optional(),
  ).answers<FolderListing>(),
} satisfies ChannelArea<'folder'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof folderChannels> {}
  interface EventPayloads {
    /** The folders of the sidebar changed without a request of the interface. */
    'folders-updated': { folderPath: string }
  }
}
