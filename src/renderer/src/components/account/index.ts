export { AuthProvider, useAuth } from './auth.tsx'
export { recheckActiveOrganization, useOrganizationId, usePermissions } from './organization.ts'
