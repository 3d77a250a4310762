import { type PermissionCode, resolvedRoleHasPermission } from '@loomdesk/access'
import { inTransaction, type SqliteDb } from '@loomdesk/engine-shared/db'
import type { z } from 'zod'
import { requireSession } from '../accountRoutes.ts'
import type { Account, AccountStore } from '../accountStore.ts'
import { HttpRefusal, readBody, readQuery, type Route } from '../routing.ts'

/** What belongs to a project, or to an organization where there is no project yet. */
type Place = { projectId: string } | { organizationId: string }
type PlaceSchema = z.ZodObject & z.ZodType<Place>

/** What the routes are built with that only the members of an organization can use. */
export type MemberRoutes = ReturnType<typeof createMemberRoutes>

export function createMemberRoutes({ db, accounts, now }: { db: SqliteDb; accounts: AccountStore; now(): number }) {
  /** Strangers do not even learn whether there is such a place. */
  function requireMember(account: Account, place: Place, permission?: PermissionCode): void {
    const member =
      'projectId' in place
        ? db
            .prepare(
              'SELECT role FROM projects JOIN members USING (organization_id) WHERE projects.id = ? AND account_id = ?',
            )
            .get(place.projectId, account.id)
        : db
            .prepare('SELECT role FROM members WHERE organization_id = ? AND account_id = ?')
            .get(place.organizationId, account.id)
    if (!member) throw new HttpRefusal(404, 'NOT_FOUND')
    if (permission && !resolvedRoleHasPermission(String(member.role), permission)) {
      throw new HttpRefusal(403, 'NOT_ALLOWED')
    }
  }

  return {
    db,

    /** The present time, `ms` later. */
    now: (ms = 0) => new Date(now() + ms).toISOString(),

    /** Every member may read. */
    read<Schema extends PlaceSchema>(schema: Schema, answer: (input: z.output<Schema>) => object): Route {
      return (request) => {
        const { account } = requireSession(accounts, request)
        const input = readQuery(request, schema)
        requireMember(account, input)
        return Response.json(answer(input))
      }
    },

    /** Either all of the work is stored, or nothing of it. */
    change<Schema extends PlaceSchema>(
      permission: PermissionCode,
      schema: Schema,
      work: (input: z.output<Schema>, account: Account) => object | void,
    ): Route {
      return async (request) => {
        const { account } = requireSession(accounts, request)
        // A newer application may send more than this service knows.
        const input = await readBody(request, schema.strip() as Schema)
        const answer = inTransaction(db, () => {
          requireMember(account, input, permission)
          return work(input, account)
        })
        return Response.json(answer ?? {})
      }
    },
  }
}

/** How others see who did something. Nothing for the account that belongs to an installation and has no name yet. */
export function nameOf({ name, lastName, email }: Pick<Account, 'name' | 'lastName' | 'email'>): string {
  return `${name} ${lastName}`.trim() || (email.endsWith('.invalid') ? '' : email)
}
