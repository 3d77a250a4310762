export { buildAccountHandlers } from './handlers.ts'
export { openAccount } from './openAccount.ts'
export { createOrganizationActivation } from './organizationActivation.ts'
