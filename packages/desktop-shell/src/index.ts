export { startShell } from './startShell.ts'
export type * from './shell.ts'
