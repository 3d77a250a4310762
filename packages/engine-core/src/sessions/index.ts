export { type CoreSessionEventListener, RuntimeHostEventBus } from './eventBus.ts'
export type * from './types.ts'
