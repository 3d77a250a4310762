export { openUpdates, type UpdateDesktop } from './openUpdates.ts'
