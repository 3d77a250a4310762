export { AuthProvider, useAuth } from './auth.tsx'
export {
  recheckActiveOrganization,
  useOrganizationId,
  usePermissions,
  usePersonalOrganizationId,
} from './organization.ts'
