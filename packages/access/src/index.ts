export {
  assertPermission,
  isPermissionCode,
  PERMISSIONS,
  permissionTexts,
  type Permission,
  type PermissionCode,
} from './permissions.ts'
export {
  indexCustomRoles,
  isRoleCode,
  resolvedRoleHasPermission,
  ROLE_CODES,
  type CustomRole,
  type CustomRoleIndex,
  type RoleCode,
} from './roles.ts'
