import type { PermissionCode } from '@loomdesk/access'
import { useContext, useSyncExternalStore } from 'react'
import { isRemoteClient } from '../ipc/index.ts'
import { followContributed } from './registry.ts'
import { CircumstancesContext, type Circumstances } from './workbench.ts'

/** When something contributed is there. All that is given has to hold; without anything it always is. */
export interface Availability<Given extends unknown[] = []> {
  /** What the person's role in the active organisation has to allow. */
  permission?: PermissionCode
  /** Only with an account of a service outside, not with the application's own. */
  accountService?: true
  /** Only in the application's window, not on a phone's page. */
  windowOnly?: true
  /** Asked again with every change of the window, and of the stores that the subject `follows`. */
  when?(now: Circumstances, ...given: Given): boolean
}

export function isAvailable<Given extends unknown[]>(
  { permission, accountService, windowOnly, when }: Availability<Given>,
  now: Circumstances,
  ...given: Given
): boolean {
  if (permission && !now.permissions.includes(permission)) return false
  if ((accountService && !now.hasAccountService) || (windowOnly && isRemoteClient)) return false
  try {
    return when?.(now, ...given) ?? true
  } catch (error) {
    // One subject's mistake must not take the window from the others.
    reportError(error)
    return false
  }
}

/** What is a switch looks different while it is on. */
type Switchable<Given extends unknown[]> = Availability<Given> & {
  on?: { when(now: Circumstances, ...given: Given): boolean }
}

/** Picks what is there now, and draws the component again when that changes. */
export function useAvailable<Item extends Switchable<Given>, Given extends unknown[]>(
  items: readonly Item[],
  ...given: Given
): Item[] {
  const now = useContext(CircumstancesContext)
  const marks = useSyncExternalStore(followContributed, () =>
    items.map((item) => (isAvailable(item, now, ...given) ? (item.on?.when(now, ...given) ? '*' : '+') : '-')).join(''),
  )
  return items.filter((_, index) => marks[index] !== '-')
}
