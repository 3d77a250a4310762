import { createMcpClient, type ToolArtifactStore } from '@loomdesk/engine-core'
import type { ServiceBase } from '../service/index.ts'
import { SessionServers } from './sessionServers.ts'

interface Needs extends ServiceBase {
  artifactStore: ToolArtifactStore
}

/** Opens the MCP servers whose tools agents may use. */
export function openMcp(needs: Needs) {
  const sessions = new SessionServers({ ...needs, createClient: createMcpClient })
  return { sessionModule: sessions.sessionModule }
}
