// What every area shares. An area's own types and schemas come from `@loomdesk/ipc/areas/<area>`.

export * from './contract.ts'
export * from './localizedError.ts'
export * from './sessionModes.ts'
export * from './setting.ts'
export type * from './types.ts'

/** What host and clients of one release speak; the one with the lower number must be updated. */
export const GATEWAY_PROTOCOL_VERSION = 3
