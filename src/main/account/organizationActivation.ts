import { assertPermission, isRoleCode } from '@loomdesk/access'
import type { ChannelAnswer, EventEnvelope } from '@loomdesk/ipc'
import type { Organization, TeamResult } from '@loomdesk/ipc/areas/team'
import {
  activeAccount,
  activeOrganization,
  activeRole,
  type PermissionGate,
  readActiveOrganization,
} from '../permissions/index.ts'
import type { ConfigStore } from '../platform/index.ts'
import type { AuthService } from './authService.ts'

export interface ActivationNeeds {
  auth: Pick<AuthService, 'listOrganizations' | 'listCustomRoles'>
  gate: Pick<PermissionGate, 'listPermissions' | 'setRole' | 'setCustomRoles'>
  config: ConfigStore
  /** The id of the signed-in account, when there is one. */
  resolveAccountId(): string | undefined
  broadcast(event: EventEnvelope): void
}

type ActiveOrganization = ChannelAnswer<'team:activeOrganization'>
export type ActivateOrganization = () => Promise<ActiveOrganization>

/**
 * Answers the function behind "team:activeOrganization". It keeps the organization that the person works in as long as they
 * belong to it, else chooses one, and gives the permission gate their present role there.
 */
export function createOrganizationActivation(needs: ActivationNeeds): ActivateOrganization {
  const { auth, gate, config, resolveAccountId, broadcast } = needs
  let pending: { accountId: string | undefined; answer: Promise<ActiveOrganization> } | undefined

  async function describeActive(accountId: string | undefined): Promise<ActiveOrganization> {
    const found = await findActive(accountId)
    const { organizationId: lastOrganizationId } = readActiveOrganization(config, resolveAccountId())
    return { ...found, permissions: gate.listPermissions(), lastOrganizationId }
  }

  async function findActive(
    accountId: string | undefined,
  ): Promise<TeamResult<{ activeOrganizationId: string; organizations: Organization[] }>> {
    const listing = await auth.listOrganizations()
    // Another account has signed in during the request.
    if (resolveAccountId() !== accountId) return activate()
    if (!listing.ok) return listing
    const { organizations } = listing
    const stored = readActiveOrganization(config, accountId)
    const current = organizations.find(({ id }) => id === stored.organizationId)
    const active = current ?? organizations.find(({ personal }) => personal) ?? organizations[0]
    if (!active) return { ok: false, error: 'no_organization' }

    // The role can change while the organization stays.
    const isChanged = active !== current || active.role !== stored.role
    gate.setRole(active.role, active.id)
    if (isChanged) {
      await config.set(activeAccount, accountId)
      await config.set(activeOrganization, active.id)
      await config.set(activeRole, active.role)
    }
    if (!isRoleCode(active.role)) await refreshCustomRoles(active.id)
    // Screens ask again when they hear of a change, so nobody hears of none.
    if (isChanged) broadcast({ kind: 'organization-changed', payload: { organizationId: active.id } })
    return { ok: true, activeOrganizationId: active.id, organizations }
  }

  /**
   * Without an answer the roles stay as they were. An unknown permission fails here, not later as a refusal that nobody
   * understands.
   */
  async function refreshCustomRoles(organizationId: string): Promise<void> {
    const result = await auth.listCustomRoles(organizationId)
    if (!result.ok) return
    gate.setCustomRoles(
      organizationId,
      result.roles.map(({ code, label, permissions }) => ({
        organizationId,
        code,
        label,
        permissions: permissions.map(assertPermission),
      })),
    )
  }

  // Every screen asks when it opens: together they must cause one change, not one each.
  function activate(): Promise<ActiveOrganization> {
    const accountId = resolveAccountId()
    if (pending && pending.accountId === accountId) return pending.answer
    const asked = { accountId, answer: describeActive(accountId) }
    pending = asked
    const forget = () => {
      if (pending === asked) pending = undefined
    }
    asked.answer.then(forget, forget)
    return asked.answer
  }
  return activate
}
