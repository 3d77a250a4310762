import { useSyncExternalStore } from 'react'
import type { Options } from 'react-markdown'

type Plugins = Options['rehypePlugins']

let plugins: Plugins
let loading: Promise<void> | undefined
const listeners = new Set<() => void>()

/** The plugins that colour code. They know dozens of languages, so they are loaded when a picture with code stands. */
export function useCodeColours(hasCode: boolean): Plugins {
  return useSyncExternalStore(hasCode ? subscribe : subscribeToNothing, () => (hasCode ? plugins : undefined))
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  // Without a connection code stays plain, until there is more of it.
  loading ??= load().catch(() => (loading = undefined))
  return () => void listeners.delete(listener)
}

function subscribeToNothing(): () => void {
  return () => {}
}

async function load(): Promise<void> {
  const { default: rehypeHighlight } = await import('rehype-highlight')
  const highlight = rehypeHighlight()
  plugins = [() => highlight]
  for (const listener of listeners) listener()
}
