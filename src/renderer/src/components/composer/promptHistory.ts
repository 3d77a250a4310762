import { useSyncExternalStore } from 'react'
import { getRendererDeviceId, readStoredJson, writeStorage } from '../../store/index.ts'

const MAX_PROMPTS = 100

const none: readonly string[] = []
const histories = new Map<string, readonly string[]>()
const listeners = new Set<() => void>()

/** What the person has sent to the session from this device, oldest first and each text once. */
export function usePromptHistory(sessionId: string) {
  const history = useSyncExternalStore(subscribe, () => readHistory(sessionId))
  return {
    history,
    record: (prompt: string) => recordPrompt(sessionId, prompt),
    search(query: string) {
      const wanted = query.trim().toLowerCase()
      return history.filter((prompt) => prompt.toLowerCase().includes(wanted))
    },
    deletePrompt(prompt: string) {
      const others = history.filter((other) => other !== prompt)
      write(sessionId, others)
    },
    clearHistory: () => write(sessionId, none),
  }
}

export function recordPrompt(sessionId: string, prompt: string): void {
  const text = prompt.trim()
  if (!text) return
  const others = readHistory(sessionId).filter((other) => other !== text)
  write(sessionId, [...others, text].slice(-MAX_PROMPTS))
}

function readHistory(sessionId: string): readonly string[] {
  const key = keyOf(sessionId)
  const history = histories.get(key) ?? loadHistory(key)
  histories.set(key, history)
  return history
}

function loadHistory(key: string): readonly string[] {
  const stored = readStoredJson(key)
  return Array.isArray(stored) ? stored.filter((prompt) => typeof prompt === 'string').slice(-MAX_PROMPTS) : none
}

function write(sessionId: string, history: readonly string[]): void {
  const key = keyOf(sessionId)
  histories.set(key, history)
  writeStorage(key, history.length > 0 ? JSON.stringify(history) : null)
  for (const listener of listeners) listener()
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

function keyOf(sessionId: string): string {
  return `loomdesk.prompt-history.${getRendererDeviceId()}.${sessionId}`
}
