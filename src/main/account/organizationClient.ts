/*
 * Asks the accounts service for the person's organizations and for the roles an organization has
 * made, and checks the shape of what comes back. A failed request becomes a `TeamFailure` code in
 * the result, while a successful answer with unreadable content throws. The list of organizations
 * is shared between callers for a short while and tied to the session token; roles are requested
 * anew on each call.
 */
import { isRecord } from '@loomdesk/engine-shared'
import type { Organization, TeamFailure, TeamResult } from '@loomdesk/ipc/areas/team'
import { type AccountsAnswer, unreadableAnswer } from './callAccountsService.ts'

/** A role that an organization has made, as the service describes it. Its permissions may be unknown here. */
interface CustomRoleRecord {
  code: string
  label: string
  permissions: string[]
}

type OrganizationListing = TeamResult<{ organizations: Organization[] }>

/** The organizations of the signed-in person. Every call throws when nobody is signed in. */
export interface OrganizationClient {
  listOrganizations(): Promise<OrganizationListing>
  listCustomRoles(organizationId: string): Promise<TeamResult<{ roles: CustomRoleRecord[] }>>
}

interface Needs {
  get(path: string, token: string): Promise<AccountsAnswer>
  sessionToken(): string
  now(): number
}

/** Several screens ask at once, and again when one of them has caused a change. */
const REMEMBER_MS = 5_000

export function createOrganizationClient(needs: Needs): OrganizationClient {
  const { get, sessionToken, now } = needs
  // Holds the promise, not its result, so callers can join a request still under way. `answeredAt`
  // stays undefined until a successful answer has arrived.
  let latest: { token: string; listing: Promise<OrganizationListing>; answeredAt?: number } | undefined

  async function askForOrganizations(token: string): Promise<OrganizationListing> {
    const answer = await get('/organization/mine', token)
    if (!answer.ok) return { ok: false, error: mapTeamFailure(answer.status) }
    return { ok: true, organizations: readList(answer.data, 'organizations', parseOrganization) }
  }

  return {
    async listOrganizations() {
      // Read before the remembered list is consulted, so a list fetched with one token is not
      // handed out under another.
      const token = sessionToken()
      // The age counts from the answer, not from the request: while one is pending, `now()` stands
      // in for `answeredAt` and the age is about 0, however long it takes. With an answer at
      // 10_000, a call at 14_999 shares it and one at 15_000 asks again.
      if (latest?.token === token && now() - (latest.answeredAt ?? now()) < REMEMBER_MS) return latest.listing

      const asked: typeof latest = { token, listing: askForOrganizations(token) }
      // Must be set before the first `await`, or calls made at the same moment would each send a
      // request.
      latest = asked
      try {
        const listing = await asked.listing
        // A failed or thrown answer leaves `answeredAt` unset, which makes the `finally` block
        // forget it. The comparison with `asked` there spares a newer request that has replaced
        // this one.
        if (listing.ok) asked.answeredAt = now()
        return listing
      } finally {
        // A failure is not remembered.
        if (asked.answeredAt === undefined && latest === asked) latest = undefined
      }
    },

    async listCustomRoles(organizationId) {
      // Encoding keeps an id with characters such as `&` or `#` within its one parameter.
      const path = `/organization/roles?organizationId=${encodeURIComponent(organizationId)}`
      const answer = await get(path, sessionToken())
      if (!answer.ok) return { ok: false, error: mapTeamFailure(answer.status) }
      return { ok: true, roles: readList(answer.data, 'roles', parseCustomRole) }
    },
  }
}

/**
 * A null status means that no HTTP answer was there to judge. Statuses without a case of their
 * own, such as 500 or 403, end as 'server_error'.
 */
function mapTeamFailure(status: number | null): TeamFailure {
  switch (status) {
    case null:
      return 'offline'
    case 401:
      return 'session_invalid'
    case 429:
      return 'too_many_requests'
    case 404:
      return 'server_outdated'
    default:
      return 'server_error'
  }
}

/** Fails for a single malformed row, since a partial list would look complete. */
function readList<Row>(data: unknown, name: string, parse: (row: unknown) => Row): Row[] {
  // An empty array is a valid answer and gives an empty list; only a missing or differently typed
  // field throws.
  const rows = isRecord(data) ? data[name] : undefined
  if (!Array.isArray(rows)) throw unreadableAnswer(`el servicio de cuentas no devolvió la lista "${name}"`)
  return rows.map(parse)
}

function parseOrganization(row: unknown): Organization {
  if (!isRecord(row)) throw unreadableAnswer('el servicio de cuentas no devolvió una organización')
  const { id, name, slug, personal, role } = row
  if (
    typeof id !== 'string' ||
    typeof name !== 'string' ||
    typeof slug !== 'string' ||
    typeof personal !== 'boolean' ||
    typeof role !== 'string'
  ) {
    throw unreadableAnswer('la organización devuelta por el servicio de cuentas está incompleta')
  }
  // Copies the five checked fields, so whatever else the service sends stays out. `role` may be
  // any string, since an organization can have roles of its own.
  return { id, name, slug, personal, role }
}

function parseCustomRole(row: unknown): CustomRoleRecord {
  if (!isRecord(row)) throw unreadableAnswer('el servicio de cuentas no devolvió un rol propio')
  const { code, label, permissions } = row
  if (
    typeof code !== 'string' ||
    typeof label !== 'string' ||
    !Array.isArray(permissions) ||
    !permissions.every((permission) => typeof permission === 'string')
  ) {
    // Only the types are checked: an unknown permission name passes here and is refused later by
    // `assertPermission` in the activation.
    throw unreadableAnswer('el rol propio devuelto por el servicio de cuentas está incompleto')
  }
  return { code, label, permissions }
}
