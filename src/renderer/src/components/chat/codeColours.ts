import type { Options } from 'react-markdown'
import { Store, useStore } from '../../store/index.ts'

type Plugins = Options['rehypePlugins']

const plugins = new Store<Plugins>(undefined)
let loading: Promise<void> | undefined

const whereCodeIs = {
  getState: plugins.getState,
  subscribe(listener: () => void) {
    // Without a connection code stays plain, until there is more of it.
    loading ??= load().catch(() => (loading = undefined))
    return plugins.subscribe(listener)
  },
}
const elsewhere = new Store<Plugins>(undefined)

/** The plugins that colour code. They know dozens of languages, so they are loaded when a picture with code stands. */
export function useCodeColours(hasCode: boolean): Plugins {
  return useStore(hasCode ? whereCodeIs : elsewhere)
}

async function load(): Promise<void> {
  const { default: rehypeHighlight } = await import('rehype-highlight')
  const highlight = rehypeHighlight()
  plugins.set([() => highlight])
}
