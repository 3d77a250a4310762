import { contributed } from './registry.ts'

/** What a session asks the person to allow, as a card outside of its conversation. Nothing while it asks nothing. */
export function SessionApproval({ sessionId }: { sessionId: string }) {
  const Contributed = contributed().find(({ SessionApproval }) => SessionApproval)?.SessionApproval
  return Contributed && <Contributed sessionId={sessionId} />
}
