/*
 * Keeps the saved machines as one list in the config and answers requests to list, save, delete
 * and test them. Saving and deleting rewrite the list through config.change and wait for it, then
 * answer with the list as read afterwards.
 */
import { remoteHostChannels, remoteHosts } from '@loomdesk/ipc/areas/remoteHost'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { testRemoteHost } from './testRemoteHost.ts'

/** Opens the machines that the person has saved. */
export function openRemoteHosts({ config }: Pick<ServiceBase, 'config'>) {
  const list = () => config.get(remoteHosts)
  return {
    /** Finds a machine by the name that the person has given it, or by its address. */
    resolveRemoteHost(host: string, remoteCwd?: string): { host: string; remoteCwd?: string } {
      const saved = list().find(({ name }) => name === host)
      // A folder given by the caller wins over the saved one. A host that matches no saved name is
      // passed on unchanged.
      return { host: saved?.host ?? host, remoteCwd: remoteCwd ?? saved?.remoteCwd }
    },
    settings: [remoteHosts],
    channels: serve(remoteHostChannels, {
      'remoteHost:list': list,
      'remoteHost:save': async (saved) => {
        // A known id is replaced in its place, so the order stays; a new id goes to the end.
        await config.change(remoteHosts, (hosts) =>
          hosts.some(({ id }) => id === saved.id)
            ? hosts.map((host) => (host.id === saved.id ? saved : host))
            : [...hosts, saved],
        )
        return list()
      },
      'remoteHost:delete': async ({ id }) => {
        await config.change(remoteHosts, (hosts) => hosts.filter((host) => host.id !== id))
        return list()
      },
      'remoteHost:test': ({ host }) => testRemoteHost(host),
    }),
  }
}
