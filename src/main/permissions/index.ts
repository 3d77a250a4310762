export { AccessLog, type AccessLogEntry } from './accessLog.ts'
export {
  ForbiddenError,
  ACTIVE_ORGANIZATION_KEY,
  PermissionGate,
  restoreActiveRole,
  ACTIVE_ROLE_KEY,
} from './permissionGate.ts'
