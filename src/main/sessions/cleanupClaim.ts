import { randomUUID } from 'node:crypto'
import { getCurrentProcessIdentity, isProcessOwnerAlive } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'

/** Says in a journal which process is cleaning up, so that no other does it at the same time. */
export const cleanupClaimSchema = z.looseObject({
  token: z.string().min(1),
  pid: z.int().positive(),
  startedAt: z.number(),
  processIdentity: z.string().min(1).optional(),
})

export type CleanupClaim = z.infer<typeof cleanupClaimSchema>

/** The claims on which this process is working. */
const activeClaims = new Set<string>()

export function takeClaim(): CleanupClaim {
  const token = randomUUID()
  activeClaims.add(token)
  return { token, pid: process.pid, startedAt: Date.now(), processIdentity: getCurrentProcessIdentity() }
}

export function endClaim({ token }: CleanupClaim): void {
  activeClaims.delete(token)
}

/** Whether nobody works on it any more, so that it can be taken over. */
export function isAbandoned(claim: CleanupClaim): boolean {
  if (activeClaims.has(claim.token)) return false
  const isOfThisRun = claim.pid === process.pid && claim.processIdentity === getCurrentProcessIdentity()
  return isOfThisRun || !isProcessOwnerAlive(claim)
}
