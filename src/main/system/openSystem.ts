/*
 * Answers the interface's requests on the system channels and gives the caller what else belongs
 * to them: settings, a step for removed sessions, doctor probes and a start step. The language is
 * settled before the channels are served, and only if none is stored yet: "es-MX" gives "es",
 * "pt-BR" gives "en". Settings are read from and written to `config`, while updates, links and the
 * saving of files go to functions that the caller hands in.
 */
import { extname } from 'node:path'
import type { SavedFile } from '@loomdesk/desktop-shell'
import { formatError } from '@loomdesk/engine-shared'
import { localizedError, localizedText } from '@loomdesk/ipc'
import { organizationPolicySettings } from '@loomdesk/ipc/areas/organizationPolicy'
import { language, logLevel, safeMode, systemChannels, uiZoom, type UpdateStatus } from '@loomdesk/ipc/areas/system'
import { sidebarSections, workspaceSettings } from '@loomdesk/ipc/areas/workspace'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { checkLoopbackPort, type DoctorProbe, runDoctor } from './doctor.ts'
import { removeLeftovers } from './removeLeftovers.ts'
import { revealPath } from './revealPath.ts'
import { describeSafeMode } from './safeMode.ts'

interface Needs extends Pick<ServiceBase, 'config' | 'dataDir' | 'host'> {
  updater: {
    status(): UpdateStatus
    check(): Promise<UpdateStatus>
    installNow(): Promise<void>
  }
  /** The locale, such as "es-MX". */
  systemLocale: string
  openExternal(url: string): Promise<void>
  /** Absent where there is no window to ask in. */
  saveFile?(file: SavedFile): Promise<string | undefined>
  /** The probes of all services. */
  listProbes(): readonly DoctorProbe[]
}

/** Tells interfaces what the application and its host can do. */
export async function openSystem({ config, dataDir, host, updater, systemLocale, ...needs }: Needs) {
  const { openExternal, saveFile, listProbes } = needs
  // The interface speaks the system's language from the first start on.
  if (config.get(language) === undefined) await config.set(language, systemLocale.startsWith('es') ? 'es' : 'en')
  const channels = serve(systemChannels, {
    'system:capabilities': () => ({
      selectFolderDialog: false,
      revealPath: host === 'desktop',
      notify: false,
      hostKind: host,
      embeddedBrowser: false,
      resumableAttachmentUpload: false,
    }),
    'system:openExternal': ({ url }) => openExternal(url),
    'system:revealPath': ({ path }) => revealPath(path),
    async 'system:saveFile'({ defaultName, contentsBase64, filters }) {
      if (!saveFile) throw new Error('There is no window to ask in where the file is to be saved.')
      // Only the first extension of the first filter counts, and only for a name that has none.
      // With "md" first, "notes" becomes "notes.md", while "v1.2" stays as it is, because ".2"
      // passes for an extension.
      const extension = filters?.[0]?.extensions[0]
      const name = extension === undefined || extname(defaultName) !== '' ? defaultName : `${defaultName}.${extension}`
      // Only a rejected save becomes a localized error. An undefined path is no failure and is
      // answered as canceled.
      const path = await saveFile({ name, content: Buffer.from(contentsBase64, 'base64') }).catch((error: unknown) => {
        throw localizedError(formatError(error), 'savedFile.notWritten', undefined, error)
      })
      return path === undefined ? { canceled: true } : { canceled: false, path }
    },
    'system:selectFolder': () => {
      throw new Error('This system has no folder dialog of its own.')
    },
    'system:safeModeGet': () => config.get(safeMode),
    // Answers with what the config gives back after the write, not with the state that was sent.
    async 'system:safeModeSet'(state) {
      await config.set(safeMode, state)
      return config.get(safeMode)
    },
    'system:doctor': () => runDoctor(listProbes()),
    'system:updateStatus': () => updater.status(),
    'system:checkUpdate': () => updater.check(),
    'system:installUpdate': () => updater.installNow(),
  })
  const sessionModule = {
    removal: {
      name: 'sidebar',
      async remove(sessionIds: readonly string[]) {
        // Sessions that are in no section cause no write.
        if (!sessionIds.some((id) => id in config.get(sidebarSections).assigned)) return
        // Filters the value that `change` hands in, not the one read above. Sections stay in the
        // list even when they end up empty: removing "a" from { a: 's1', b: 's1' } leaves { b:
        // 's1' }.
        await config.change(sidebarSections, ({ list, assigned }) => ({
          list,
          assigned: Object.fromEntries(Object.entries(assigned).filter(([id]) => !sessionIds.includes(id))),
        }))
      },
    },
  }
  // The doctor channel runs what `listProbes` returns, not this array, so these probes count only
  // once the caller has them in that list.
  const probes: DoctorProbe[] = [
    {
      id: 'runtime',
      look: () =>
        host === 'desktop'
          ? { state: 'ok', detail: localizedText(host, 'doctor.withWindow') }
          : { state: 'unsupported', detail: localizedText(host, 'doctor.withoutWindow') },
    },
    { id: 'safe-mode', look: () => describeSafeMode(config), cure: 'turnOffSafeMode' },
    {
      id: 'ports',
      // A port check that fails leaves as a rejection, so "ok" is the only result to return here.
      async look() {
        await checkLoopbackPort()
        return { state: 'ok', detail: '127.0.0.1' }
      },
      cure: 'checkLoopbackPolicy',
    },
  ]
  return {
    settings: [language, uiZoom, logLevel, safeMode, ...workspaceSettings, ...organizationPolicySettings],
    channels,
    sessionModule,
    probes,
    // Opening the system deletes nothing. The leftovers go when the caller runs this.
    start: () => removeLeftovers(dataDir),
  }
}
