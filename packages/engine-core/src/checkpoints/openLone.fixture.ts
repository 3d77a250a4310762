/*
 * Opens `Checkpoints` on a real folder while the engine's metadata and the session's single
 * message live in memory. All callbacks share the same closure, whatever session id they get.
 */
import type { ProviderMessage } from '@loomdesk/engine-shared'
import { Checkpoints } from './checkpoints.ts'

const messages: ProviderMessage[] = [{ id: 'first', role: 'user', content: 'Go on.' }]

/** Those of a session that works in a folder and has had one message. */
export function openLoneCheckpoints(dataDir: string, folder: string): Checkpoints {
  let metadata = {}
  return new Checkpoints({
    dataDir,
    now: Date.now,
    engine: {
      get: async () => ({ metadata }) as never,
      readMessages: async () => messages,
      // The answer of `change` replaces the shared object, so the next `get` sees it.
      updateMetadata: async (_, change) => void (metadata = change(metadata)),
    },
    sessions: {
      isKnown: () => true,
      resolveFolder: () => folder,
      readMessages: async () => messages,
      cutConversation: async () => {},
      change: (_, work) => work(),
      requireRest() {},
    },
  })
}
