export { type ConfiguredAgent, openProfiles } from './openProfiles.ts'
