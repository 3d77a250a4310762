export { isText } from './mediaTypes.ts'
export { SessionFiles } from './sessionFiles.ts'
export { readTextSlice, searchText } from './storedText.ts'
export { ToolArtifactStore } from './toolArtifactStore.ts'
