export { AccessLog } from './accessLog.ts'
export {
  activeAccount,
  activeOrganization,
  activeRole,
  PermissionGate,
  readActiveOrganization,
} from './permissionGate.ts'
