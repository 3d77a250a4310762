import {
  indexCustomRoles,
  PERMISSIONS,
  resolvedRoleHasPermission,
  type CustomRole,
  type CustomRoleIndex,
  type PermissionCode,
} from '@loomdesk/access'
import { localizedText, setting } from '@loomdesk/ipc'
import { z } from 'zod'
import type { ConfigStore } from '../platform/index.ts'
import type { AccessLog } from './accessLog.ts'

interface Needs {
  accessLog: Pick<AccessLog, 'record'>
  /** The id of the signed-in account, when there is one. */
  resolveActorId: () => string | undefined
}

/**
 * Decides what the person's role in the active organization allows. The interface hides what a role cannot do, but
 * anybody can call a channel by hand, so the handlers ask here. Without a role nothing is allowed.
 */
export class PermissionGate {
  readonly #needs: Needs
  readonly #customRoles = new Map<string, CustomRoleIndex>()
  #role: string | undefined
  #organizationId: string | undefined

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Makes a role the active one: a built-in one, or a custom one of the organization. Without one, nothing is allowed. */
  setRole(role: string | undefined, organizationId?: string): void {
    this.#role = role
    this.#organizationId = organizationId
  }

  /** Replaces the custom roles of one organization. */
  setCustomRoles(organizationId: string, roles: readonly CustomRole[]): void {
    this.#customRoles.set(organizationId, indexCustomRoles(roles))
  }

  /** Resolves when the role allows it, with the check on record; otherwise fails with a `ForbiddenError`. */
  async requirePermission(permission: PermissionCode, sessionId?: string): Promise<void> {
    const allowed = this.listPermissions().includes(permission)
    await this.#needs.accessLog.record({
      permission,
      sessionId: sessionId ?? null,
      allowed,
      actorId: this.#needs.resolveActorId() ?? null,
      role: this.#role ?? null,
      organizationId: this.#organizationId ?? null,
    })
    if (!allowed) throw new ForbiddenError(permission)
  }

  /** What the role allows, for interfaces that hide the rest. */
  listPermissions(): PermissionCode[] {
    const role = this.#role
    if (!role) return []
    const customRoles = this.#customRoles.get(this.#organizationId ?? '')
    const codes = PERMISSIONS.map(({ code }) => code)
    return codes.filter((code) => resolvedRoleHasPermission(role, code, customRoles))
  }
}

export class ForbiddenError extends Error {
  override readonly name = 'ForbiddenError'
  readonly permission: PermissionCode

  constructor(permission: PermissionCode) {
    const { descriptionKey } = PERMISSIONS.find(({ code }) => code === permission) ?? {}
    super(localizedText(`No tienes permiso para: "${permission}".`, 'forbidden.permission', { descriptionKey }))
    this.permission = permission
  }
}

/** The id of the organization that the person works in, their role there, and the account that both belong to. */
export const activeOrganization = setting('team.activeOrganization', { schema: z.string(), changedBy: 'service' })
export const activeRole = setting('team.activeRole', { schema: z.string(), changedBy: 'service' })
export const activeAccount = setting('team.activeAccount', { schema: z.string(), changedBy: 'service' })

/** Where an account worked last, or nothing when another one has worked since. */
export function readActiveOrganization(config: Pick<ConfigStore, 'get'>, accountId: string | undefined) {
  // Earlier versions did not say whose it is.
  const isOfAccount = accountId !== undefined && (config.get(activeAccount) ?? accountId) === accountId
  return isOfAccount ? { organizationId: config.get(activeOrganization), role: config.get(activeRole) } : {}
}
