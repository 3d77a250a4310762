export * from './areas/config.ts'
export * from './areas/folder.ts'
export * from './areas/system.ts'
export * from './areas/team.ts'
export * from './authorization.ts'
export { LOCAL, type ChannelPermission } from './channel.ts'
export * from './channels.ts'
export * from './events.ts'
export * from './localizedError.ts'

/** What host and clients of one release speak; the one with the lower number must be updated. */
export const GATEWAY_PROTOCOL_VERSION = 3
