export { planCopy } from './copyPreviews.ts'
export { CopyOfDeleted } from './CopyOfDeleted.tsx'
export { NewSessionPlace } from './NewSessionPlace.tsx'
export { SessionCopy } from './SessionCopy.tsx'
