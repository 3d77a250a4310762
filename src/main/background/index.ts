export { DesktopPresence } from './desktopPresence.ts'
export { type BackgroundDesktop, openBackground } from './openBackground.ts'
