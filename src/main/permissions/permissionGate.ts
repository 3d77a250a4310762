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

  /** Makes a role the active one: a built-in one, or a custom one of the organization. */
  setRole(role: string, organizationId?: string): void {
    this.#role = role
    this.#organizationId = organizationId
  }

  /** Replaces the custom roles of one organization. */
  setCustomRoles(organizationId: string, roles: readonly CustomRole[]): void {
    this.#customRoles.set(organizationId, indexCustomRoles(roles))
  }

  /** Resolves when the role allows it, with the check on record; otherwise fails with a `ForbiddenError`. */
  async requirePermission(permission: PermissionCode, sessionId?: string): Promise<void> {
    const allowed = this.#allows(permission)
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

  #allows(permission: PermissionCode): boolean {
    if (!this.#role) return false
    return resolvedRoleHasPermission(this.#role, permission, this.#customRoles.get(this.#organizationId ?? ''))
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

/** The id of the organization that the person works in, and their role there. */
export const activeOrganization = setting('team.activeOrganization', { schema: z.string(), changedBy: 'service' })
export const activeRole = setting('team.activeRole', { schema: z.string(), changedBy: 'service' })

/** Gives the gate the role of the last run, so that the first request does not wait for the account service. */
export function restoreActiveRole(gate: Pick<PermissionGate, 'setRole'>, config: Pick<ConfigStore, 'get'>): void {
  const role = config.get(activeRole)
  if (role) gate.setRole(role, config.get(activeOrganization))
}
