export { nameArtifact } from './keptDeliverables.ts'
export { openDeliverables } from './openDeliverables.ts'
