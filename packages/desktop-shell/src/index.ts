export { findBrowser } from './browser.ts'
export type * from './shell.ts'
