import type { PermissionCode } from '@loomdesk/access'
import { resolvedRoleHasPermission } from '@loomdesk/access'
import { createContext, useContext } from 'react'
import { isRemoteClient } from '../ipc/index.ts'

/** When something contributed is there. All that is given has to hold; without anything it always is. */
export interface Availability {
  /** What the person's role in the active organisation has to allow. */
  permission?: PermissionCode
  /** Only with an account of a service outside, not with the application's own. */
  accountService?: true
  /** Only in the application's window, not on a phone's page. */
  windowOnly?: true
}

interface Circumstances {
  /** The person's role in the active organisation, once it is known. */
  role?: string
  hasAccountService: boolean
}

/** What the workspace knows of the person. */
export const CircumstancesContext = createContext<Circumstances>({ hasAccountService: false })

export function isAvailable({ permission, accountService, windowOnly }: Availability, person: Circumstances): boolean {
  if (permission && !(person.role && resolvedRoleHasPermission(person.role, permission))) return false
  return !(accountService && !person.hasAccountService) && !(windowOnly && isRemoteClient)
}

/** Picks what is there for this person, in this place. */
export function useAvailable(): <Item extends Availability>(items: readonly Item[]) => Item[] {
  const person = useContext(CircumstancesContext)
  return (items) => items.filter((item) => isAvailable(item, person))
}
