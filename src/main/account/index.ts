export type { AskAccountsService } from './authService.ts'
export { openAccount, type OpenAccount } from './openAccount.ts'
export { resolveAuthBaseUrl } from './serviceAddress.ts'
