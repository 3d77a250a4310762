import type { PermissionCode } from '@loomdesk/access'
import type { ChannelAnswer } from '@loomdesk/ipc'
import { useTranslation } from '../../i18n/index.ts'
import { invoke, onEvent } from '../../ipc/index.ts'
import { SharedReading, useStore } from '../../store/index.ts'

const reading = new SharedReading<ChannelAnswer<'team:activeOrganization'>>({
  read: () => invoke('team:activeOrganization'),
  follow(onChange) {
    window.addEventListener('online', onChange)
    const stop = onEvent(({ kind }) => {
      if (kind === 'organization-changed') onChange()
    })
    return () => {
      window.removeEventListener('online', onChange)
      stop()
    }
  },
})

/** The organisation in which the person works. The last known one stays until another answer is there. */
export function useOrganizationId() {
  const { t } = useTranslation()
  const { value, error } = useStore(reading)
  if (error !== null) return { organizationId: null, loading: false, error, isOffline: false }
  if (!value) return { organizationId: null, loading: true, error: null, isOffline: false }
  if (value.ok) {
    return { organizationId: value.activeOrganizationId, loading: false, error: null, isOffline: false }
  }
  return {
    organizationId: null,
    loading: false,
    error: t(`team.errors.${value.error}`),
    isOffline: value.error === 'offline',
  }
}

const noPermissions: readonly PermissionCode[] = []

/** What the person's role allows there. Empty until it is known. */
export function usePermissions(): readonly PermissionCode[] {
  return useStore(reading, ({ value }) => value?.permissions ?? noPermissions)
}

/** For whoever has a reason to think that the account service answers again, such as a message that was sent. */
export const recheckActiveOrganization = reading.reload
