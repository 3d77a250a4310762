export { type ConfiguredAgent, openProfiles, type SessionProfiles } from './openProfiles.ts'
