/*
 * Gives an agent tools to list worktrees, start child sessions on branches of their own, read
 * their changes, merge them back and move its own session to another folder. Handlers first
 * resolve the calling session to its root session, whose record or id decides the project and
 * which children may be touched. Creation goes through the session copies and merging through the
 * worktree manager, while reviews ask git directly. Reviewing or merging a child needs the
 * `childSessionId` that creation returned, and a merge also needs the child's changes committed.
 */
import { findFolderTarget } from '@loomdesk/engine-core/access'
import type { SessionToolFamily } from '@loomdesk/engine-core/tool-index'
import { createTool, findRootSession, type ToolDeclaration, withoutNulls } from '@loomdesk/engine-shared'
import { z } from 'zod'
import { type ApprovalGate, confirmStep } from '../approvals/index.ts'
import { gitService } from '../git/index.ts'
import type { SessionManager, SessionRecord } from '../sessions/index.ts'
import type { FolderChanges } from './folderChanges.ts'
import type { SessionCopies } from './sessionCopies.ts'
import type { WorktreeManager } from './worktreeManager.ts'

/**
 * Only the merge uses `approvals` here, because it asks from within its own handler. Tools
 * declared with `asks: 'always'` leave the question to whatever runs them.
 */
interface Needs {
  sessions: SessionManager
  approvals: Pick<ApprovalGate, 'approve'>
  manager: WorktreeManager
  copies: SessionCopies
  folderChanges: FolderChanges
}

/**
 * Trimming runs before the length check, so "  " is refused as empty and " fix " becomes "fix".
 */
const CreateInput = z.object({
  branch: z.string().trim().min(1).describe('The name of the new branch.'),
  baseBranch: z.string().trim().min(1).optional().describe('Where it begins. Without it, at the current commit.'),
})
/**
 * A `maxChars` above 200,000 is refused, not lowered to the limit.
 */
const ReviewInput = z.object({
  childSessionId: z.string().min(1).optional().describe('Without it, your own session.'),
  maxChars: z.int().positive().max(200_000).default(30_000).describe('How much of the diff you want to read.'),
})
const IntegrateInput = z.object({
  childSessionId: z.string().min(1),
  baseBranch: z.string().trim().min(1).optional().describe('Without it, the branch from which the worktree began.'),
})
const FolderInput = z.object({ path: z.string().min(1).describe('An absolute path.') })

/** Declares the merge. It asks once it knows which branches it would merge. */
const merging: ToolDeclaration = { ...declare('write', () => []), asks: 'itself', waitsForPerson: true }

/** The tools with which an agent has parts of the work done on branches of their own, and merges them. */
export function createWorktreeTools(needs: Needs, sessionId: string): SessionToolFamily {
  const { sessions, approvals, manager, copies, folderChanges } = needs
  const requireRecord = (id: string) => sessions.store.requireRecord(id)
  return {
    identity: 'worktrees',
    category: 'workspace',
    tools: [
      createTool({
        name: 'list_worktrees',
        description: 'List the git worktrees of the project, with their branches.',
        inputSchema: z.object({}),
        declaration: declare('read', () => []),
        maxRetries: 0,
        execute: (_, context) => manager.listWorktrees(requireRecord(findRootSession(context.sessionId)).projectPath),
      }),
      createTool({
        name: 'create_worktree_session',
        description:
          'Create a session with a git worktree on a new branch, for work that is to be reviewed and merged by itself. Your own folder stays the same.',
        inputSchema: CreateInput,
        declaration: { ...declare('write', () => []), asks: 'always' },
        maxRetries: 0,
        // The new session is started by the root session, even when the call comes from a session
        // below it. `findChild` later compares against that same root.
        async execute({ branch, baseBranch }, context) {
          const parent = requireRecord(findRootSession(context.sessionId))
          // The child takes over project, environment, provider, model and mode from the parent.
          // Only the branch and its base come from the input, and the branch also serves as title.
          const { projectPath, environmentId, providerId, modelId, mode, id: parentSessionId } = parent
          const child = await copies.createSession({
            kind: 'session',
            projectPath,
            environmentId,
            providerId,
            modelId,
            mode,
            title: branch,
            worktreeBranch: branch,
            baseBranch,
            startedBy: { sessionId: parentSessionId },
          })
          return { childSessionId: child.id, workspaceRoot: child.workspaceRoot, branch: child.branch }
        },
      }),
      createTool({
        name: 'review_worktree',
        description: 'Read what has changed in the worktree of a session that you have created, or in your own folder.',
        inputSchema: ReviewInput,
        declaration: declare('read', (input) => {
          // This gets raw input, so it must not throw on a bad one: nulls are dropped, and input
          // that fails the schema counts as naming no child.
          const { childSessionId = sessionId } = ReviewInput.safeParse(withoutNulls(input)).data ?? {}
          // An unknown id falls back to the folder of this session. The call itself still fails
          // later, in `findChild`.
          return findFolderTarget((sessions.store.rawRecord(childSessionId) ?? requireRecord(sessionId)).workspaceRoot)
        }),
        maxRetries: 0,
        async execute({ childSessionId, maxChars }, context) {
          const parent = requireRecord(findRootSession(context.sessionId))
          const target = childSessionId === undefined ? parent : findChild(sessions, parent, childSessionId, 'review')
          const { id, workspaceRoot, branch } = target
          // Both reads run at once, and if either fails, the whole review fails.
          const [status, diff] = await Promise.all([
            gitService.statusDetailed(workspaceRoot),
            gitService.diff(workspaceRoot),
          ])
          // With `maxChars` at 30,000, a diff of 45,000 characters is cut to its first 30,000 and
          // marked as truncated. One of exactly 30,000 is whole, and is not marked.
          return {
            sessionId: id,
            workspaceRoot,
            branch,
            status,
            diff: diff.slice(0, maxChars),
            diffTruncated: diff.length > maxChars,
          }
        },
      }),
      createTool({
        name: 'integrate_worktree',
        description:
          'Merge the branch of a session that you have created into its base branch. All its changes have to be committed. Nothing changes when they conflict.',
        inputSchema: IntegrateInput,
        declaration: merging,
        maxRetries: 0,
        // What can be told from the records is checked before the person is asked, so a wrong id
        // or a missing base branch never leads to a question.
        async execute({ childSessionId, baseBranch: wanted }, context) {
          const parent = requireRecord(findRootSession(context.sessionId))
          const child = findChild(sessions, parent, childSessionId, 'integrate')
          const { worktreePath, baseBranch: own, title: name, branch } = child
          if (worktreePath === undefined) throw new Error('The child session has no worktree to integrate.')
          // A base branch in the input wins over the one recorded with the child.
          const baseBranch = wanted ?? own
          if (baseBranch === undefined) throw new Error('A base branch is required to integrate the worktree.')
          await confirmStep(approvals, context, {
            toolName: 'integrate_worktree',
            declaration: merging,
            input: { name, branch, baseBranch, childSessionId },
            refusal: 'The merge was denied.',
          })
          // The manager checks the state of git itself: it throws on uncommitted changes, on
          // conflicts, or when the base branch is not checked out.
          const result = await manager.integrate({ worktreePath, baseBranch })
          return { childSessionId, worktreePath, baseBranch, ...result }
        },
      }),
      createTool({
        name: 'change_session_folder',
        description: 'Move this session to another folder, which has to belong to a git repository with commits.',
        inputSchema: FolderInput,
        declaration: { ...declare('write', () => []), asks: 'always' },
        maxRetries: 0,
        async execute({ path }, context) {
          // The move may be put off. `applied` tells which happened, and the answer words it so
          // that the agent knows which folder its file tools use for now.
          const change = await folderChanges.requestWorkspaceRootChange(findRootSession(context.sessionId), path)
          return {
            folder: change.path,
            application: change.applied
              ? 'Applied. New agents get their worktrees from this folder.'
              : 'Accepted. It will be applied when this turn ends; until then your file tools use the old folder.',
          }
        },
      }),
    ],
  }
}

/**
 * `targets` works out from the input which folders a call touches. Tools that pass `() => []` name
 * none.
 */
function declare(effect: 'read' | 'write', targets: NonNullable<ToolDeclaration['targets']>): ToolDeclaration {
  return { owner: 'application', effects: [effect], targets }
}

/**
 * Takes the root session as `parent`. A session started by one of its children is refused, since
 * only a direct `parentSessionId` counts.
 */
function findChild(
  { store }: SessionManager,
  parent: SessionRecord,
  childSessionId: string,
  action: 'integrate' | 'review',
): SessionRecord {
  const child = store.rawRecord(childSessionId)
  if (!child) throw new Error(`Unknown worktree session: ${childSessionId}`)
  // Only a review gets this more exact message. For a merge, the check of the project further down
  // refuses the same case.
  if (action === 'review' && child.projectPath !== parent.projectPath) {
    throw new Error('Cannot review a worktree from another project.')
  }
  // A session may review itself by its own id, but that exception does not extend to merging.
  const isOwn = action === 'review' && child.id === parent.id
  if (!isOwn && (child.projectPath !== parent.projectPath || child.metadata?.parentSessionId !== parent.id)) {
    throw new Error('The requested worktree is not a child of this session.')
  }
  return child
}
