export { openUpdates, type UpdateDesktop } from './openUpdates.ts'
export type { Updater } from './updateService.ts'
