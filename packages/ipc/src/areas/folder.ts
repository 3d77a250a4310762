export interface FolderEvents {
  /** The folders of the sidebar changed without a request of the interface. */
  'folders-updated': { folderPath: string }
}
