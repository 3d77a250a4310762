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
  const organizationId = (value?.ok ? value.activeOrganizationId : value?.lastOrganizationId) ?? null
  if (error !== null) return { organizationId, loading: false, error, isOffline: false }
  if (!value) return { organizationId, loading: true, error: null, isOffline: false }
  if (value.ok) return { organizationId, loading: false, error: null, isOffline: false }
  const isOffline = value.error === 'offline'
  return { organizationId, loading: false, error: t(`team.errors.${value.error}`), isOffline }
}

/** The person's own, to which nobody else belongs. Null while the service does not answer. */
export function usePersonalOrganizationId(): string | null {
  return useStore(reading, ({ value }) =>
    value?.ok ? (value.organizations.find(({ personal }) => personal)?.id ?? null) : null,
  )
}

const noPermissions: readonly PermissionCode[] = []

/** What the person's role allows there. Empty until it is known. */
export function usePermissions(): readonly PermissionCode[] {
  return useStore(reading, ({ value }) => value?.permissions ?? noPermissions)
}

/** For whoever has a reason to think that the account service answers again, such as a message that was sent. */
export const recheckActiveOrganization = reading.reload
