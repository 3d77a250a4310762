export { FolderBrowser } from './FolderBrowser.tsx'
export * from './keybindings.ts'
export { useWorkspaceKeybindings } from './useWorkspaceKeybindings.ts'
export type * from './views.ts'
