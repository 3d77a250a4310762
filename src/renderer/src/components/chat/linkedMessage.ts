import { Store } from '../../store/index.ts'

interface LinkedMessage {
  sessionId: string
  messageId: string
}

/** The message to which a link leads, until its conversation has shown it. */
export const linkedMessage = new Store<LinkedMessage | undefined>(undefined)
