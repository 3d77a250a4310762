import type { PathScope } from '@loomdesk/engine-core/access'
import type { SessionConfig } from '@loomdesk/engine-core/host'
import { scopeAgentTools } from '@loomdesk/engine-core/tools'
import { type AgentTool, findRootSession, formatError } from '@loomdesk/engine-shared'
import type { TaskSummary } from '@loomdesk/ipc/areas/task'
import type { ApprovalGate } from '../approvals/index.ts'
import type { SessionManager } from '../sessions/index.ts'
import type { AgentCopy } from '../worktrees/index.ts'
import { refuseStash } from './refuseStash.ts'

/** What an agent may do of all that its parent may. */
export interface AgentScope {
  readOnly?: boolean | undefined
  ownedPaths?: readonly string[] | undefined
  /** The agent works in its own worktree instead of its parent's folder. */
  isolatedWorktree?: boolean | undefined
  /** Answers a copy that somebody else keeps, once the agent may begin. Without one, it works in the folder itself. */
  prepareCopy?: (() => Promise<Pick<AgentCopy, 'folder' | 'path'> | undefined>) | undefined
  limitTools?: (tools: readonly AgentTool[]) => readonly AgentTool[]
  narrowScope?: (scope: PathScope, folder: string) => PathScope
}

export interface AgentWorkplacesNeeds {
  sessions: Pick<SessionManager, 'resolveFolder'>
  approvals: Pick<ApprovalGate, 'buildSessionScope' | 'limitAgent' | 'listOriginals'>
  agentCopies: {
    create(sessionId: string): Promise<AgentCopy>
    finish(copy: AgentCopy): Promise<string | undefined>
  }
}

export interface AgentWorkplace {
  parentFolder: string
  /** The folders of which the agent has a copy. */
  originals: readonly string[]
  config: Pick<SessionConfig, 'cwd' | 'executorOptions' | 'limitTools' | 'toolRoutingRules'>
  /** Call it when nothing of the agent runs any more. Answers what it has left in a copy. */
  leave(): Promise<TaskSummary['copy']>
}

/** Knows where agents work, and keeps each within its part. */
export class AgentWorkplaces {
  readonly #needs: AgentWorkplacesNeeds
  /** The folders of the agents that work in copies, and of those that these have started. */
  readonly #folders = new Map<string, string>()

  constructor(needs: AgentWorkplacesNeeds) {
    this.#needs = needs
  }

  async open(sessionId: string, parentSessionId: string, scope: AgentScope): Promise<AgentWorkplace> {
    const { approvals, agentCopies, sessions } = this.#needs
    const { readOnly, ownedPaths, isolatedWorktree, prepareCopy, limitTools, narrowScope } = scope
    const root = findRootSession(sessionId)
    const shared = this.#folders.get(parentSessionId)
    if (isolatedWorktree && shared) throw new Error('You work in a copy already, which your agents share with you.')
    const copy = isolatedWorktree ? await agentCopies.create(root) : undefined
    const place = copy ?? (await prepareCopy?.())
    const copied = place?.folder ?? shared
    const parentFolder = shared ?? sessions.resolveFolder(root)
    const folder = copied ?? parentFolder
    if (copied) this.#folders.set(sessionId, copied)
    const endLimits = approvals.limitAgent(sessionId, parentSessionId, {
      folders: place && { workspaceRoot: place.folder, worktreePath: place.path },
      narrow: narrowScope && ((parent) => narrowScope(parent, folder)),
    })
    return {
      parentFolder,
      originals: approvals.listOriginals(sessionId),
      config: {
        cwd: folder,
        executorOptions: { scope: () => approvals.buildSessionScope(sessionId) },
        // Only the editor can be kept within paths, and some models would get another tool in its place.
        ...(ownedPaths && { toolRoutingRules: [] }),
        limitTools(tools) {
          const left = scopeAgentTools(limitTools?.(tools) ?? tools, { readOnly, ownedPaths }, folder)
          // Jobs belong to the chat, and run in its folder.
          return copied ? left.filter(({ name }) => name !== 'background_job').map(refuseStash) : left
        },
      },
      leave: async () => {
        endLimits()
        this.#folders.delete(sessionId)
        if (!copy) return undefined
        const changes = await agentCopies.finish(copy).catch((error: unknown) => formatError(error))
        return changes === undefined ? undefined : { folder: copy.folder, branch: copy.branch, changes }
      },
    }
  }
}
