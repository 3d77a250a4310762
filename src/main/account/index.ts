export type { AskAccountsService } from './authService.ts'
export { openAccount } from './openAccount.ts'
