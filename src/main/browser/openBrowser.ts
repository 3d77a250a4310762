import type { EmbeddedViews } from '@loomdesk/desktop-shell'
import { createEvidenceRecorder, type ToolArtifactStore } from '@loomdesk/engine-core/artifacts'
import { localizedError } from '@loomdesk/ipc'
import { browserChannels } from '@loomdesk/ipc/areas/browser'
import { MAIN_AGENT_KEY } from '@loomdesk/ipc/constants/browser'
import { serve } from '../ipc/index.ts'
import { toEngineLogger } from '../platform/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule, SessionRecord } from '../sessions/index.ts'
import { createBrowserExecutors } from './browserExecutors.ts'
import { BrowserManager, type BrowserRegistry, ownPartition, type PreviewRegistry } from './browserManager.ts'
import { directNavigationUrl } from './directNavigation.ts'
import { Downloads } from './downloads.ts'
import { deleteChatScreenshots, ensureGitignored, saveScreenshot, sweepScreenshots } from './screenshotStore.ts'

interface Needs extends Pick<ServiceBase, 'broadcast' | 'log' | 'now' | 'onEvent'> {
  sessions: Pick<SessionManager, 'resolveFolder' | 'store'>
  registry: BrowserRegistry
  previews: PreviewRegistry
  artifactStore: ToolArtifactStore
  /** What a desktop has for it. Without a window there is no browser. */
  desktop?: BrowserDesktop
}

export interface BrowserDesktop {
  views: EmbeddedViews
  sendPicture(picture: Uint8Array): void
}

const INTRODUCTION = `# Embedded browser
- Beside this conversation stands a browser that the user sees and uses as well. You use it with \`browser_navigate\`, \`browser_read_page\`, \`browser_click\`, \`browser_screenshot\` and the like, which \`tool_search\` loads under the name "browser".
- A request with no browser named means THIS one. Where the user names another, such as Chrome or Playwright, they mean that one.`

/**
 * Answers a rejected promise instead of throwing, so that callers meet the failure where they
 * await the view.
 */
const refuse = () => Promise.reject(new Error('The built-in browser needs the desktop application.'))
const noDesktop = {
  views: {
    open: refuse,
    clear: refuse,
    list: (): string[] => [],
    watchRequests: refuse,
    // `openBrowser` subscribes at once, even without a desktop, so this must succeed and hand back
    // a function that `dispose` can call.
    onDownload: () => () => {},
    listDownloads: () => [],
    dropDownload: refuse,
  },
  sendPicture: () => {},
}

/** Opens the built-in browser, whose pages people and agents share. */
export function openBrowser({
  sessions,
  registry,
  previews,
  artifactStore,
  desktop,
  broadcast,
  log,
  now,
  onEvent,
}: Needs) {
  const { views, sendPicture } = desktop ?? noDesktop
  const manager = new BrowserManager({ views, registry, previews, broadcast, sendPicture, log, now })
  const downloads = new Downloads(views, ownPartition)
  // Sends the session's whole list each time, so a window that has missed an earlier message is
  // right again after the next.
  const tellOfDownloads = (sessionId: string) =>
    broadcast({ kind: 'browser:downloads', sessionId, payload: { downloads: downloads.list(sessionId) } })
  const stopFollowing = views.onDownload((download) => {
    // A download carries only its partition, and the manager knows which session that belongs to.
    // One that belongs to no session is left alone.
    const sessionId = manager.findSession(download.partition)
    if (sessionId === undefined) return
    // Following comes before telling, because the broadcast reads the list that this call adds to.
    downloads.follow(sessionId, download)
    tellOfDownloads(sessionId)
  })
  // Another process may have deleted it.
  const stopWatching = onEvent((event) => {
    // Only suspends the session's tabs. Destroying them is left to `close` below, when its reason
    // is 'deleted'.
    if (event.kind === 'session-state' && event.payload.state === 'closed') manager.suspendSession(event.sessionId)
  })
  // Looked up anew for each request, as the person may have selected another tab since the last
  // one.
  const visible = (sessionId: string) => manager.requireVisibleTab(sessionId).controller
  /** Takes the visible page over for a step that leads to another one. */
  const drive = async (sessionId: string) => {
    // Held across the wait, so that the step which follows goes to the tab that was taken over,
    // even if another becomes visible meanwhile.
    const controller = visible(sessionId)
    await controller.takeOver()
    return controller
  }

  const channels = serve(browserChannels, {
    'browser:attach': ({ sessionId }) => manager.attach(sessionId),
    'browser:detach': ({ sessionId }) => manager.detach(sessionId),
    'browser:drawn': () => manager.drawn(),
    'browser:setBounds': ({ sessionId, ...bounds }) => manager.setBounds(sessionId, bounds),
    'browser:setSize': ({ sessionId, size }) => manager.setSize(sessionId, size),
    'browser:tabList': ({ sessionId }) => manager.listTabs(sessionId),
    'browser:tabCreate': ({ sessionId }) => manager.openTab(sessionId),
    'browser:tabSelect': ({ sessionId, tabId }) => manager.setVisibleTab(sessionId, tabId),
    'browser:tabClose': ({ sessionId, tabId }) => manager.tabClose(sessionId, tabId),
    'browser:settleCrash': ({ sessionId, reopen }) => manager.settleCrash(sessionId, reopen),
    'browser:tabRename': ({ sessionId, tabId, title }) => manager.renameTab(sessionId, tabId, title),
    'browser:navigate': ({ sessionId, url }) => manager.browse(sessionId, url),
    'browser:goBack': async ({ sessionId }) => (await drive(sessionId)).goBack(),
    'browser:goForward': async ({ sessionId }) => (await drive(sessionId)).goForward(),
    'browser:reload': async ({ sessionId }) => (await drive(sessionId)).reload(),
    'browser:answerDialog': ({ sessionId, accept, text }) => visible(sessionId).answerDialog(accept, text),
    'browser:signIn': ({ sessionId, origin, credentials }) => visible(sessionId).signIn(origin, credentials),
    'browser:pickElement': ({ sessionId }) => visible(sessionId).pickElement(),
    'browser:cancelPickElement': ({ sessionId }) => manager.findVisibleTab(sessionId)?.controller.cancelPickElement(),
    'browser:screenshot'({ sessionId }) {
      // One controller serves both the check and the picture, so the two concern the same tab.
      const controller = visible(sessionId)
      // The picture goes to an agent.
      if (controller.protection.isProtected) {
        throw localizedError('Agents get no pictures of this tab.', 'browser.protected')
      }
      return controller.screenshot()
    },
    'browser:saveAnnotation'({ sessionId, pngBase64 }) {
      // Resolved once, so that the picture and the ignore entry land in the same folder.
      const workspaceRoot = sessions.resolveFolder(sessionId)
      // The session's id serves as the chat id, which is also what the removal and the sweep below
      // go by.
      const path = saveScreenshot({ workspaceRoot, chatId: sessionId, agentKey: MAIN_AGENT_KEY, pngBase64 })
      ensureGitignored(workspaceRoot)
      return { path }
    },
    'browser:mouse': ({ sessionId, input }) => manager.inputOf(sessionId).mouse(input),
    'browser:key': ({ sessionId, input }) => manager.inputOf(sessionId).key(input),
    'browser:insertText': ({ sessionId, text }) => manager.inputOf(sessionId).insertText(text),
    'browser:paste': ({ sessionId, ...content }) => manager.inputOf(sessionId).paste(content),
    'browser:readSelection': async ({ sessionId }) => ({ text: await manager.inputOf(sessionId).readSelection() }),
    'browser:readCopied': ({ sessionId }) => visible(sessionId).readCopied(),
    'browser:fillField': ({ sessionId, value }) => manager.inputOf(sessionId).fillField(value),
    'browser:chooseFiles': ({ sessionId, paths }) => visible(sessionId).chooseFiles(paths),
    'browser:downloads': ({ sessionId }) => ({ downloads: downloads.list(sessionId) }),
    async 'browser:keepDownload'({ sessionId, downloadId }) {
      // If keeping fails, the request fails with it and no list is broadcast.
      const path = await downloads.keep(sessionId, downloadId)
      tellOfDownloads(sessionId)
      return { path }
    },
    async 'browser:dropDownload'({ sessionId, downloadId }) {
      // The list is sent only after the drop has finished, so that it shows the state that
      // follows.
      await downloads.drop(sessionId, downloadId)
      tellOfDownloads(sessionId)
    },
  })

  const executors = createBrowserExecutors({
    manager,
    resolveWorkspaceRoot: (id) => sessions.resolveFolder(id),
    recordEvidence: createEvidenceRecorder(artifactStore, toEngineLogger(log)),
    now,
  })
  const sessionModule: SessionModule = {
    // The browser's executors are spread last, so they win over earlier ones of the same name.
    extendConfig: (_, config) => ({
      ...config,
      toolExecutors: { ...config.toolExecutors, ...executors },
    }),
    extensions: () => [
      { name: 'browser', setup: (api) => api.registerRule({ id: 'browser:introduction', content: INTRODUCTION }) },
    ],
    // Only a message without a label is searched for an address. Delivery follows in either case,
    // and its failure reaches the caller.
    async aroundSend({ sessionId, text, label }, deliver) {
      // The agent finds the page that the person has named already opening.
      const url = label === undefined ? directNavigationUrl(text, sessions.resolveFolder(sessionId)) : undefined
      // Not awaited, so a slow page does not hold the message back.
      if (url !== undefined) void manager.openForAgent(sessionId, url)
      await deliver()
    },
    async close(sessionId, reason) {
      // Deletion destroys the session's browser state. For other reasons the tabs are suspended if
      // the record is archived, and otherwise left as they are.
      if (reason === 'deleted') await manager.destroySession(sessionId)
      // Every stop comes here, and tabs outlive those.
      else if (sessions.store.rawRecord(sessionId)?.archived) manager.suspendSession(sessionId)
    },
    removal: {
      name: 'screenshots',
      // Each target is a string that holds all `remove` needs, so it works without the session's
      // record. Session "c1" with the folders "/a" and "/b" gives `["/a","c1"]` and `["/b","c1"]`,
      // and a single target if both folders are the same.
      listTargets: (session) => listFolders([session]).map((folder) => JSON.stringify([folder, session.id])),
      remove(targets) {
        for (const target of targets) {
          const [workspaceRoot, chatId] = JSON.parse(target) as [string, string]
          deleteChatScreenshots(workspaceRoot, chatId)
        }
      },
    },
  }
  return {
    channels,
    /** The pages where secrets are entered. Without a window there are none. */
    pages: desktop && manager,
    describePage: manager.describePage.bind(manager),
    // The folder of the views is listed as secret. Without a desktop there is no such folder, and
    // the list is empty.
    guards: () => (desktop ? [{ path: desktop.views.folder, isSecret: true }] : []),
    projectRemoval: {
      name: 'preview_profile',
      // With a desktop the manager revokes the profile. Without one the preview registry is asked
      // directly.
      remove: (projectId: string) =>
        desktop ? manager.revokePreviewProfile(projectId) : previews.cleanupProjectPreview(projectId),
    },
    sessionModule: desktop ? sessionModule : { removal: sessionModule.removal! },
    async start() {
      // Begun before the sweep and awaited after it. The loop between them has no awaits, so a
      // rejection is still met by the `await` below.
      const clearing = manager.clearLeftPreviews()
      // Another process may have created conversations.
      const chats = sessions.store.list(true)
      // One folder may have several names, so that the conversations of all folders count in each.
      const liveChatIds = chats.map(({ id }) => id)
      for (const workspaceRoot of listFolders(chats)) {
        // Caught for each folder, so that one which cannot be swept is logged and the rest still
        // get their turn, as does the clearing after the loop.
        try {
          sweepScreenshots({ workspaceRoot, liveChatIds, now: now() })
        } catch (error) {
          log.warn({ err: error, workspaceRoot }, 'screenshot sweep failed')
        }
      }
      await clearing
      // Runs once the left previews are cleared, and gets the ids of the conversations that still
      // exist.
      await manager.clearDeleted(liveChatIds)
    },
    async dispose() {
      // Both subscriptions end first, so that no download or session event reaches the manager
      // while it is being disposed of.
      stopFollowing()
      stopWatching()
      await manager.disposeAll()
    },
  }
}

/** Conversations may move between their project's folder and a copy of it, and leave pictures in both. */
function listFolders(chats: readonly Pick<SessionRecord, 'projectPath' | 'workspaceRoot'>[]): string[] {
  // The set drops repeats: two conversations in project "/a", one of them working in "/b", give
  // "/a" and "/b" once each.
  return [...new Set(chats.flatMap(({ projectPath, workspaceRoot }) => [projectPath, workspaceRoot]))]
}
