import { isPermissionCode } from '@loomdesk/access'
import { LOCAL, type ChannelPermission } from './channel.ts'
import { channelContracts, Channels } from './channels.ts'

/** What each channel requires, as its description in `areas` says. */
export const CHANNEL_PERMISSIONS: ReadonlyMap<string, ChannelPermission> = new Map(
  Object.entries(channelContracts).map(([channel, { permission }]) => [channel, permission]),
)

/** Throws for an unknown channel, which is neither allowed nor denied. */
export function requiredPermissionFor(channel: string): ChannelPermission {
  const permission = CHANNEL_PERMISSIONS.get(channel)
  if (permission) return permission
  throw new Error(
    `Canal IPC sin clasificar en la tabla de permisos: "${channel}". Añádelo a CHANNEL_PERMISSIONS en packages/ipc/src/authorization (plan:#xjr-903).`,
  )
}

/** Runs when the package loads, so no program starts with a channel whose permission nobody decided. */
export function assertEveryChannelIsClassified(
  channels: readonly string[] = Object.values(Channels),
  permissions: ReadonlyMap<string, string> = CHANNEL_PERMISSIONS,
): void {
  const unclassified = channels.filter((channel) => !permissions.get(channel))
  if (unclassified.length > 0) {
    throw new Error(
      `${unclassified.length} canal(es) IPC sin clasificar en la tabla de permisos: ${unclassified.join(', ')}. Añádelos a CHANNEL_PERMISSIONS en packages/ipc/src/authorization (plan:#xjr-903).`,
    )
  }

  const stale = [...permissions.keys()].filter((channel) => !channels.includes(channel))
  if (stale.length > 0) {
    throw new Error(
      `La tabla de permisos clasifica canales que ya no existen: ${stale.join(', ')}. Bórralos de CHANNEL_PERMISSIONS en packages/ipc/src/authorization.`,
    )
  }

  for (const [channel, permission] of permissions) {
    if (permission !== LOCAL && !isPermissionCode(permission)) {
      throw new Error(`El canal "${channel}" apunta a un permiso que no existe en @loomdesk/access: "${permission}".`)
    }
  }
}

assertEveryChannelIsClassified()
