/*
 * Keeps a list of sent prompts per session, in a store that components follow and in the browser's
 * storage. The store is filled from storage when it is made, and each change then goes through one
 * function that updates both.
 */
import {
  getRendererDeviceId,
  PROMPT_HISTORY_KEY,
  readStoredJson,
  Store,
  storePerKey,
  useStore,
  writeStorage,
} from '../../store/index.ts'

const MAX_PROMPTS = 100
/** In characters, of all prompts but the last. */
const MAX_LENGTH = 50_000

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
    clearHistory: () => clearPromptHistory(sessionId),
  }
}

export function recordPrompt(sessionId: string, prompt: string): void {
  const text = prompt.trim()
  if (!text) return
  const others = histories(sessionId)
    .getState()
    .filter((other) => other !== text)
  let room = MAX_LENGTH
  // Walks back from the newest earlier prompt until the room is used up. With lengths 30,000,
  // 30,000 and 15,000 the room falls to 35,000, 5,000 and then below zero, so the oldest goes. If
  // all fit, the index is -1 and the slice starts at 0.
  const start = others.findLastIndex((other) => (room -= other.length) < 0) + 1
  write(sessionId, [...others.slice(start), text].slice(-MAX_PROMPTS))
}

export function clearPromptHistory(sessionId: string): void {
  write(sessionId, [])
}

function loadHistory(key: string): readonly string[] {
  const stored = readStoredJson(key)
  // Stored data that is not a list counts as an empty history.
  return Array.isArray(stored) ? stored.filter((prompt) => typeof prompt === 'string').slice(-MAX_PROMPTS) : []
}

function write(sessionId: string, history: readonly string[]): void {
  writeStorage(keyOf(sessionId), history.length > 0 ? JSON.stringify(history) : null)
  histories(sessionId).set(history)
}

function keyOf(sessionId: string): string {
  return `${PROMPT_HISTORY_KEY}${getRendererDeviceId()}.${sessionId}`
}
