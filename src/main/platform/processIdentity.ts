import { getProcessStartIdentity } from '@loomdesk/engine-shared/storage'

export {
  getProcessStartIdentity,
  isLegacyProcessOwnerAlive,
  isProcessOwnerAlive,
  processExists,
} from '@loomdesk/engine-shared/storage'

// Asked once: some platforms need a child process for the answer, and it never changes.
const currentProcessIdentity = getProcessStartIdentity(process.pid)

export function getCurrentProcessIdentity(): string | undefined {
  return currentProcessIdentity
}
