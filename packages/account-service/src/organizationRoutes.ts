/*
 * Lists the organizations of the signed-in account, and leaves it to the session check to refuse
 * everybody else.
 */
import { requireSession, type RouteNeeds } from './accountRoutes.ts'
import type { Routes } from './routing.ts'

export function organizationRoutes({ accounts }: Pick<RouteNeeds, 'accounts'>): Routes {
  return {
    'GET /organization/mine'(request) {
      const { account } = requireSession(accounts, request)
      return Response.json({ organizations: accounts.organizationsOf(account.id) })
    },
  }
}
