export { type AccountService, type LocalSession, openAccountService } from './accountService.ts'
export { type AccountServer, serveAccounts } from './server.ts'
