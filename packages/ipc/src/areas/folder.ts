import { z } from 'zod'
import { channel, LOCAL, type ChannelArea } from '../channel.ts'

/** A folder of the sidebar. */
export interface WorkspaceFolder {
  /** Absolute. */
  path: string
  name: string
  /** There is nothing in it on the disk, or it is gone. */
  diskEmpty: boolean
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
}

const FolderInput = z.strictObject({ path: z.string().min(1) })

interface Folders {
  folders: WorkspaceFolder[]
}

export const folderChannels = {
  'folder:list': channel(LOCAL, z.undefined()).answers<Folders>(),
  'folder:add': channel(LOCAL, FolderInput).answers<Folders>(),
  /** Takes it off the list. Nothing on the disk is touched. */
  'folder:remove': channel(LOCAL, FolderInput).answers<Folders>(),
  /** Null stands for the usual place. */
  'folder:setDocsPath': channel(LOCAL, FolderInput.extend({ docsPath: z.string().nullable() })).answers<Folders>(),
  'folder:setWorktreesPath': channel(
    LOCAL,
    FolderInput.extend({ worktreesPath: z.string().nullable() }),
  ).answers<Folders>(),
  /** Begins at the person's home when no path is given. */
  'folder:browse': channel(LOCAL, z.strictObject({ path: z.string().optional() }).optional()).answers<FolderListing>(),
} satisfies ChannelArea<'folder'>

export interface FolderEvents {
  /** The folders of the sidebar changed without a request of the interface. */
  'folders-updated': { folderPath: string }
}
