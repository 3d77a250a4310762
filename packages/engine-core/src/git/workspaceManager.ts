import { resolve } from 'node:path'
import type { WorkspaceInfo } from '@loomdesk/engine-shared'
import { z } from 'zod'
import { generateWorkspaceInfoWithDiagnostics } from './workspaceInfo.ts'

const WorkspaceInfoSchema: z.ZodType<WorkspaceInfo> = z.looseObject({
  rootPath: z.string().min(1),
  hint: z.string().optional(),
  associatedRemoteUrls: z.array(z.string()).optional(),
  latestGitCommitHash: z.string().optional(),
  latestGitBranchName: z.string().optional(),
})

const WorkspaceManifestSchema = z.object({
  /** By their root paths. */
  workspaces: z.record(z.string(), WorkspaceInfoSchema),
  currentWorkspacePath: z.string().optional(),
})
export type WorkspaceManifest = z.infer<typeof WorkspaceManifestSchema>

export interface WorkspaceManagerEvent {
  type: 'workspace_added' | 'workspace_switched'
  workspace: WorkspaceInfo
}

/** Answers the manifest with the workspace, which becomes the current one if there was none. */
export function upsertWorkspaceInfo(manifest: WorkspaceManifest, info: WorkspaceInfo): WorkspaceManifest {
  return WorkspaceManifestSchema.parse({
    ...manifest,
    workspaces: { ...manifest.workspaces, [info.rootPath]: info },
    currentWorkspacePath: manifest.currentWorkspacePath || info.rootPath,
  })
}

/** Knows the workspaces in use, as they were when they were added, and which of them is the current one. */
export class InMemoryWorkspaceManager {
  #manifest: WorkspaceManifest
  readonly #listeners = new Set<(event: WorkspaceManagerEvent) => void>()

  constructor(manifest: WorkspaceManifest = { workspaces: {} }) {
    this.#manifest = WorkspaceManifestSchema.parse(manifest)
  }

  async addWorkspacePath(path: string): Promise<WorkspaceInfo> {
    const { info } = await generateWorkspaceInfoWithDiagnostics(path)
    this.#manifest = upsertWorkspaceInfo(this.#manifest, info)
    this.#tell({ type: 'workspace_added', workspace: info })
    return info
  }

  async switchWorkspace(path: string): Promise<WorkspaceInfo> {
    const workspace = this.getWorkspace(path) ?? (await this.addWorkspacePath(path))
    this.#manifest = WorkspaceManifestSchema.parse({ ...this.#manifest, currentWorkspacePath: workspace.rootPath })
    this.#tell({ type: 'workspace_switched', workspace })
    return workspace
  }

  /** Answers a function that ends the subscription. */
  subscribe(listener: (event: WorkspaceManagerEvent) => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  getCurrentWorkspace(): WorkspaceInfo | undefined {
    const { workspaces, currentWorkspacePath } = this.#manifest
    return currentWorkspacePath === undefined ? undefined : workspaces[currentWorkspacePath]
  }

  getWorkspace(path: string): WorkspaceInfo | undefined {
    return this.#manifest.workspaces[resolve(path)]
  }

  listWorkspaces(): WorkspaceInfo[] {
    return Object.values(this.#manifest.workspaces)
  }

  getManifest(): WorkspaceManifest {
    return this.#manifest
  }

  #tell(event: WorkspaceManagerEvent): void {
    for (const listener of this.#listeners) listener(event)
  }
}
