/*
 * Ties the MCP servers of one settings file to the rest of the application: channels that list and
 * change them, a module that follows agent sessions, a doctor probe, diagnostics and a guard for
 * the file. They share one `ServerProblems`, which learns from session connections and from the
 * status channel's own checks how connecting went. The status channel and the probe read their
 * problems from it. The settings path is handed around as a function and resolved at each use.
 */
import { dirname } from 'node:path'
import type { ToolArtifactStore } from '@loomdesk/engine-core/artifacts'
import {
  authorizeMcpServerOAuth,
  createMcpClientFactory,
  listMcpServerOAuthStatuses,
  resolveMcpServerRegistrations,
  resolveMcpSettingsPath,
  revokeMcpServerOAuth,
  SessionServers,
  toMcpSecretKey,
} from '@loomdesk/engine-core/mcp'
import { type ChannelRequest, localizedError, localizedText } from '@loomdesk/ipc'
import { mcpChannels } from '@loomdesk/ipc/areas/mcp'
import { allowedMcpServers, deniedMcpServers } from '@loomdesk/ipc/areas/organizationPolicy'
import { serve } from '../ipc/index.ts'
import { toEngineLogger } from '../platform/index.ts'
import type { SecretStore } from '../secrets/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionModule } from '../sessions/index.ts'
import { describeCount, type DoctorProbe } from '../system/index.ts'
import { checkChromeHealth } from './chromeDevtoolsHealth.ts'
import { catalogEntryToMcpConfig, MCP_CATALOG } from './mcpCatalog.ts'
import { listMcpServers, saveMcpServers } from './savedServers.ts'
import { ServerProblems } from './serverProblems.ts'

interface Needs extends ServiceBase {
  artifactStore: ToolArtifactStore
  secrets: SecretStore
  openExternal(url: string): Promise<void>
}

/** Opens the MCP servers whose tools agents may use. */
export function openMcp({ secrets: secretStore, openExternal: openUrl, ...needs }: Needs) {
  const getPath = () => resolveMcpSettingsPath(needs)
  const getPlace = () => ({ settingsPath: getPath(), secretStore })
  const createClient = createMcpClientFactory(getPlace)
  const problems = new ServerProblems(createClient)
  const { artifactStore, config, log } = needs
  const sessions = new SessionServers({
    artifactStore,
    logger: toEngineLogger(log),
    getSettingsPath: getPath,
    // Reads the config at each call, so a changed policy needs no new `SessionServers`.
    readPolicy: () => ({ allowedNames: config.get(allowedMcpServers), deniedNames: config.get(deniedMcpServers) }),
    createClient,
    // Session connections feed the same record as `checkNew`, so a server that a session has tried
    // is not tried again for the status list while its transport stays the same.
    onConnect: (server, error) => problems.follow(server, error),
  })
  const sessionModule: SessionModule = {
    lateTools: (sessionId) => sessions.listFamilies(sessionId),
    onEngineEvent: (sessionId, event) => sessions.follow(sessionId, event),
    onEngineReleased: (sessionId) => void sessions.close(sessionId),
    close: (sessionId) => sessions.close(sessionId),
    dispose: () => sessions.dispose(),
  }
  const save = async (saving: ChannelRequest<'mcp:save'>) => {
    // Taken before the file changes, so that `hasSignIn` answers for the servers as they were
    // before this save.
    const statuses = listMcpServerOAuthStatuses(getPlace())
    const hasSignIn = (name: string) => statuses.some((one) => one.serverName === name && one.oauthConfigured)
    const removed = await saveMcpServers(getPath(), { ...saving, hasSignIn })
    // Comes after the file is updated: if the save throws, no secret is deleted. The key is made
    // from the name alone, so a later server of the same name would otherwise meet the old secret.
    for (const name of removed) await secretStore.delete(toMcpSecretKey(name))
  }
  const channels = serve(mcpChannels, {
    'mcp:list': () => listMcpServers(getPath()),
    'mcp:settingsFile': getPath,
    'mcp:save': save,
    'mcp:catalogList': () => MCP_CATALOG,
    async 'mcp:catalogInstall'({ id, confirmedAutoConnect }) {
      const server = catalogEntryToMcpConfig(id, confirmedAutoConnect)
      // Empty `readNames` means that nothing may be removed: with `a` and `b` stored, both stay
      // and the catalog's server joins them.
      await save({ servers: [server], readNames: [] })
      return server
    },
    'mcp:chromeHealth': () => checkChromeHealth(dirname(needs.homeDir)),
    async 'mcp:oauthStatus'() {
      const registrations = resolveMcpServerRegistrations(getPath())
      // Has to finish before the lookups below, which only read recorded attempts. The checks run
      // side by side, and a failed connection is recorded instead of thrown, so one dead server
      // does not spoil the list.
      await problems.checkNew(registrations)
      const servers = new Map(registrations.map((server) => [server.name, server]))
      return listMcpServerOAuthStatuses(getPlace()).map((status) => {
        const server = servers.get(status.serverName)
        // There was a sign-in once and there is none now. This goes before the recorded attempt,
        // which may still date from the time when connecting worked.
        const isSignedOut = status.lastAuthenticatedAt !== undefined && !status.oauthConfigured
        const problem = isSignedOut ? ({ kind: 'sign-in' } as const) : server && problems.find(server)
        return { ...status, ...(problem && { problem }) }
      })
    },
    async 'mcp:oauthAuthorize'({ serverName }) {
      const signIn = { ...getPlace(), clientName: 'loomdesk', openUrl }
      const { code, message, ...outcome } = await authorizeMcpServerOAuth(signIn, serverName)
      // The recorded attempt was made before this sign-in. Since the transport is unchanged, it
      // would still count, and its problem would stay on show. Without it, the next status request
      // connects again.
      if (outcome.authorized) problems.forget(serverName)
      return { ...outcome, message: code ? localizedText(message, `mcp.signInProblem.${code}`) : message }
    },
    'mcp:oauthRevoke': ({ serverName }) => revokeMcpServerOAuth(getPlace(), serverName),
  })
  const probe: DoctorProbe = {
    id: 'mcp',
    look() {
      const servers = resolveMcpServerRegistrations(getPath())
      // Nothing connects here. A missing program is looked up afresh, but a server with an address
      // that nobody has tried yet counts as working.
      const failing = servers.filter((server) => problems.find(server)).map(({ name }) => name)
      if (failing.length === 0) return { state: 'ok', detail: describeCount(servers.length) }
      const names = failing.join(', ')
      throw localizedError(`Agents cannot use: ${names}`, 'doctor.failingServers', { names })
    },
    cure: 'openMcpSettings',
  }
  return {
    channels,
    sessionModule,
    probes: [probe],
    diagnose() {
      try {
        const metadata = { servers: resolveMcpServerRegistrations(getPath()).length }
        return { mcp: { status: 'pass' as const, reasonCode: 'mcp-settings-observed', metadata } }
      } catch {
        return { mcp: { status: 'blocked' as const, reasonCode: 'mcp-settings-unreadable' } }
      }
    },
    // The servers that it lists run unasked, and it may hold their keys.
    guards: () => [{ path: getPath(), isSecret: true }],
  }
}
