export { buildAccountHandlers } from './handlers.ts'
export { openAccount } from './openAccount.ts'
