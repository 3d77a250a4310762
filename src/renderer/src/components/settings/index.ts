export { SettingsPage } from './SettingsPage.tsx'
export { SettingsSidebar } from './SettingsSidebar.tsx'
