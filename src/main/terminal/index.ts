export { openTerminal } from './openTerminal.ts'
