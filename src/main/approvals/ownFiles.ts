/** A file or folder of the application's that agents do not change unasked. */
export interface GuardedPath {
  path: string
  /** Agents may not even read it unasked. */
  isSecret?: boolean
}

/** A folder outside of projects that agents may read unasked, and change where it is writable. */
export interface OpenFolder {
  path: string
  isWritable?: boolean
  /** The person has chosen the place, so that the settings no longer call the access of agents by the name of a preset. */
  isChosen?: boolean
}

/** What services say of their own files. */
export interface OwnFiles {
  listGuardedPaths?(workspaceRoot: string): readonly GuardedPath[]
  listOpenFolders?(projectPath: string, workspaceRoot: string): readonly OpenFolder[]
}
