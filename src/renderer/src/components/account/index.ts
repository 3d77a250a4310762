export { AuthProvider, useAuth } from './auth.tsx'
export { recheckActiveOrganization, useOrganizationId } from './organization.ts'
