import { join } from 'node:path'
import { SessionFiles, ToolArtifactStore } from '@loomdesk/engine-core'
import type { ServiceBase } from '../service/index.ts'
import type { SessionModule } from '../sessions/index.ts'
import { createReadAttachmentTool } from './readAttachmentTool.ts'

interface Needs extends ServiceBase {
  /** What must not stand in kept texts. */
  listSecrets(): readonly string[]
}

/** Opens what sessions keep beside their conversation. It lies in their folders, and goes with these. */
export function openAttachments({ dataDir, listSecrets, now }: Needs) {
  const files = new SessionFiles(join(dataDir, 'sessions'))
  const artifactStore = new ToolArtifactStore({ files, listSecrets, now })
  const sessionModule: SessionModule = {
    extendConfig: (_, config) => ({ ...config, executorOptions: { ...config.executorOptions, artifactStore } }),
    tools: () => ({
      identity: 'attachments',
      category: 'workspace',
      isAlwaysLoaded: true,
      tools: [createReadAttachmentTool(artifactStore)],
    }),
  }
  return { artifactStore, sessionModule }
}
