export { planCopy } from './copyPreviews.ts'
export { CopyOfDeleted } from './CopyOfDeleted.tsx'
export { NewSessionPlace } from './NewSessionPlace.tsx'
export { BringBackFailure, SessionCopy } from './SessionCopy.tsx'
