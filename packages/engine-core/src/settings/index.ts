export { type GlobalSettings, GlobalSettingsFile } from './globalSettings.ts'
