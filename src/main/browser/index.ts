export { openBrowser, type BrowserDesktop } from './openBrowser.ts'
