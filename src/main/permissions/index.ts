export { AccessLog, type AccessLogEntry } from './accessLog.ts'
export {
  activeAccount,
  activeOrganization,
  activeRole,
  ForbiddenError,
  PermissionGate,
  readActiveOrganization,
} from './permissionGate.ts'
