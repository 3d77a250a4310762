export { ToolIndex } from './toolIndex.ts'
export type { DeferredTool, LateToolFamily, SessionToolFamily, ToolIndexEntry, ToolSource } from './toolIndexEntry.ts'
export { createToolSearch } from './toolSearch.ts'
