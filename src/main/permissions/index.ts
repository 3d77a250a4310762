export { AccessLog, type AccessLogEntry } from './accessLog.ts'
export { activeOrganization, activeRole, ForbiddenError, PermissionGate, restoreActiveRole } from './permissionGate.ts'
