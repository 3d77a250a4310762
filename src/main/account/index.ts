export { openAccount } from './openAccount.ts'
