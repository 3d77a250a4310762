/*
 * Keeps a list of sent prompts for each session, in a store that components follow and in the
 * browser's storage. A session's store is filled from storage on first use; later changes go
 * through one function that writes both, so the two stay in step.
 */
import { getRendererDeviceId, readStoredJson, Store, storePerKey, useStore, writeStorage } from '../../store/index.ts'

const MAX_PROMPTS = 100

const histories = storePerKey((sessionId) => new Store(loadHistory(keyOf(sessionId))))

/** What the person has sent to the session from this device, oldest first and each text once. */
export function usePromptHistory(sessionId: string) {
  const history = useStore(histories(sessionId))
  return {
    history,
    record: (prompt: string) => recordPrompt(sessionId, prompt),
    search(query: string) {
      const wanted = query.trim().toLowerCase()
      // A blank query matches every prompt.
      return history.filter((prompt) => prompt.toLowerCase().includes(wanted))
    },
    deletePrompt(prompt: string) {
      const others = history.filter((other) => other !== prompt)
      write(sessionId, others)
    },
    clearHistory: () => write(sessionId, []),
  }
}

export function recordPrompt(sessionId: string, prompt: string): void {
  const text = prompt.trim()
  if (!text) return
  // Taken from the store, so several prompts recorded before the next render build on each other.
  const others = histories(sessionId)
    .getState()
    .filter((other) => other !== text)
  // A repeated text moves to the end; a 101st pushes out the oldest.
  write(sessionId, [...others, text].slice(-MAX_PROMPTS))
}

function loadHistory(key: string): readonly string[] {
  const stored = readStoredJson(key)
  return Array.isArray(stored) ? stored.filter((prompt) => typeof prompt === 'string').slice(-MAX_PROMPTS) : []
}

function write(sessionId: string, history: readonly string[]): void {
  writeStorage(keyOf(sessionId), history.length > 0 ? JSON.stringify(history) : null)
  histories(sessionId).set(history)
}

function keyOf(sessionId: string): string {
  return `loomdesk.prompt-history.${getRendererDeviceId()}.${sessionId}`
}
