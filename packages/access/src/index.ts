export {
  assertPermission,
  isPermissionCode,
  PERMISSIONS,
  permissionTexts,
  type Permission,
  type PermissionCode,
} from './permissions.ts'
export {
  findUnknownRemoteScopes,
  isKnownRemoteScope,
  KNOWN_REMOTE_SCOPES,
  scopeMatches,
  type RemoteScope,
  type SessionVerb,
} from './remoteScopes.ts'
export {
  indexCustomRoles,
  isRoleCode,
  resolvedRoleHasPermission,
  ROLE_CODES,
  type CustomRole,
  type CustomRoleIndex,
  type RoleCode,
} from './roles.ts'
