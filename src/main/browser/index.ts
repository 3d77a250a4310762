export { openBrowser, type BrowserDesktop } from './openBrowser.ts'
export type { BrowserManager } from './browserManager.ts'
export { ensureGitignored, saveScreenshot } from './screenshotStore.ts'
