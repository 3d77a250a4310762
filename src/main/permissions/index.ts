export { AccessLog, type AccessLogEntry } from './accessLog.ts'
export { ForbiddenError, ORGANIZACION_ACTIVA, PermissionGate, restoreActiveRole, ROL_ACTIVO } from './permissionGate.ts'
