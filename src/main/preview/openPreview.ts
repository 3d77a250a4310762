/*
 * Joins the preview settings, the service that runs servers and the runner that shows them into
 * the hooks the application calls. Service and runner exist only when `pages` is given, so the
 * optional calls below do nothing without a window while reading and writing settings still works.
 * Job events come in through `onEvent` and let the service close the page of a server that has
 * ended. The settings channel, the session module and project removal share one settings store.
 */
import type { ToolArtifactStore } from '@loomdesk/engine-core/artifacts'
import { previewChannels } from '@loomdesk/ipc/areas/preview'
import type { BrowserManager } from '../browser/index.ts'
import { serve } from '../ipc/index.ts'
import { isJobActive, type openJobs } from '../jobs/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule } from '../sessions/index.ts'
import { PreviewRunner } from './previewRunner.ts'
import { PreviewService } from './previewService.ts'
import { PreviewSettingsStore } from './previewSettings.ts'
import { describePreviewTools } from './previewTools.ts'

interface Needs extends Pick<ServiceBase, 'config' | 'log' | 'now' | 'onEvent'> {
  sessions: Pick<SessionManager, 'access' | 'resolveFolder' | 'store'>
  jobs: Pick<ReturnType<typeof openJobs>, 'onEndRead' | 'service'>
  artifactStore: ToolArtifactStore
  /** Missing without a window. Then only the settings of previews work. */
  pages?: BrowserManager
}

/** Opens the previews of projects, which run as the person has said once. */
export function openPreview({ sessions, jobs, artifactStore, pages, config, log, now, onEvent }: Needs) {
  const settings = new PreviewSettingsStore(config)
  // Names no further origins, so a page address that an agent asks for must lie on this machine.
  const getPolicy = (sessionId: string) => ({ projectRoot: sessions.resolveFolder(sessionId) })
  const service =
    pages &&
    new PreviewService({
      jobs: jobs.service,
      onEndRead: jobs.onEndRead,
      browser: pages,
      artifactStore,
      getPolicy,
      // Read anew at each start, so a changed setting counts from the next preview on.
      isAuthenticatedAllowed: (projectId) => settings.read(projectId).authenticatedBrowser,
      now,
    })
  const runner = service && pages && new PreviewRunner({ service, settings, browser: pages, getPolicy })
  const leave = onEvent((event) => {
    if (event.kind !== 'background-job-updated' || isJobActive(event.payload)) return
    // Nobody awaits this, so a failure has to be caught here or it would become an unhandled
    // rejection. Jobs that are not the session's current preview are ignored inside.
    service?.followEnd(event.payload).catch((error: unknown) => {
      log.warn({ err: error, jobId: event.payload.jobId }, 'The page of an ended preview could not be closed')
    })
  })
  const sessionModule: SessionModule = {
    lateTools(sessionId) {
      if (!runner) return []
      const getProjectId = () => sessions.store.requireRecord(sessionId).projectId
      return [
        describePreviewTools({ runner, settings, getProjectId, getFolder: () => sessions.resolveFolder(sessionId) }),
      ]
    },
    async close(sessionId, reason) {
      // Asks first because `stop` throws for a session without a runtime.
      if (reason === 'deleted' && service?.hasRuntime(sessionId)) await service.stop(sessionId)
    },
  }
  return {
    sessionModule,
    channels: serve(previewChannels, {
      'preview:settings': (input) =>
        sessions.access.write(input.sessionId, async () => {
          const { sessionId, projectId, action } = input
          // Write access is granted by session, so without this check a caller could change the
          // settings of another project.
          if (sessions.store.requireRecord(sessionId).projectId !== projectId) {
            throw new Error('Preview settings do not belong to this session project.')
          }
          // Comes before the update, so that a failed revocation leaves the stored settings as
          // they were.
          if (action === 'revoke') {
            if (!runner) throw new Error('Preview profile revocation is not available.')
            await runner.revokeProfile(projectId)
          }
          await settings.update(input)
          return settings.read(projectId)
        }),
    }),
    projectRemoval: {
      name: 'previews',
      remove: (projectId: string) => settings.delete(projectId),
    },
    start: () => service?.endLeftServers(),
    async dispose() {
      // Stops listening first, or the jobs that `stopAll` ends would come back as events and
      // release their pages again.
      leave()
      await service?.stopAll()
    },
  }
}
