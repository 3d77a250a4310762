export { type AccountService, openAccountService } from './accountService.ts'
export { type AccountServer, serveAccounts } from './server.ts'
