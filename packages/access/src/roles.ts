import { PERMISSIONS, type PermissionCode } from './permissions.ts'

/** The roles that every organization has, the highest first. */
export const ROLE_CODES = ['owner', 'admin', 'member', 'guest'] as const

export type RoleCode = (typeof ROLE_CODES)[number]

/** A role that an organization defined for itself. */
export interface CustomRole {
  organizationId: string
  code: string
  label: string
  permissions: readonly PermissionCode[]
}

/** The custom roles of one organization by their code. */
export type CustomRoleIndex = ReadonlyMap<string, CustomRole>

const everything = PERMISSIONS.map((permission) => permission.code)

const grants: Record<RoleCode, readonly PermissionCode[]> = {
  owner: everything,
  admin: everything,
  member: ['project:launch', 'project:approve', 'project:refine', 'project:assign-agent', 'project:archive'],
  guest: [],
}

export function isRoleCode(text: string): text is RoleCode {
  return ROLE_CODES.some((code) => code === text)
}

export function indexCustomRoles(roles: readonly CustomRole[]): CustomRoleIndex {
  return new Map(roles.map((role) => [role.code, role]))
}

/** A role that is neither built in nor among the organization's own allows nothing. */
export function resolvedRoleHasPermission(
  role: string,
  permission: PermissionCode,
  customRoles?: CustomRoleIndex,
): boolean {
  // A custom role never replaces a built-in one of the same code.
  const granted = isRoleCode(role) ? grants[role] : customRoles?.get(role)?.permissions
  return granted?.includes(permission) ?? false
}
