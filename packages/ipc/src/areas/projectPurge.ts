import { z } from 'zod'
import { channel, type ChannelArea } from '../contract.ts'
import type { UnmergedWork } from './worktree.ts'

/** Something that a project has left on this machine, and that nobody seems to need. */
export interface PurgeCandidate extends UnmergedWork {
  id: string
  /** The branch of a copy. */
  label: string
  path: string
  bytes: number
  /** Its project was moved or deleted, so that nobody can tell what it holds. */
  isLeft?: boolean
}

/** What was put aside together, and can be restored until it expires. */
export interface PurgeRecovery {
  operationId: string
  projectId: string
  /** Both as ISO 8601. */
  createdAt: string
  expiresAt: string
  restored: boolean
  itemCount: number
  bytes: number
}

export interface PurgePreview {
  previewId: string
  projectId: string
  items: PurgeCandidate[]
  /** What was put aside earlier. */
  recoveries: PurgeRecovery[]
}

/** As long as there are no other projects, a project is known by its folder. */
const ProjectInput = z.strictObject({ projectId: z.string().min(1) })

const inWindow = { permission: 'project:archive', remote: 'local-only' } as const

export const projectPurgeChannels = {
  'project:purgePreview': channel(inWindow, ProjectInput).answers<PurgePreview>(),
  /** Puts the chosen items aside. After so many days they are gone for good. */
  'project:purgeApply': channel(
    inWindow,
    ProjectInput.extend({
      previewId: z.string().min(1),
      itemIds: z.array(z.string().min(1)).min(1),
      retentionDays: z.int().positive().max(365),
    }),
  ).answers<PurgeRecovery>(),
  'project:purgeRestore': channel(inWindow, z.strictObject({ operationId: z.string() })).answers<PurgeRecovery>(),
} satisfies ChannelArea<'project'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof projectPurgeChannels> {}
}
