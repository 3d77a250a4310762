import type { AgentToolContext } from '@loomdesk/engine-shared'
import { ownNetwork, type Network } from './networkGuard.ts'
import { prepareReader, readPage } from './readPage.ts'
import { requestPage } from './requestPage.ts'

export type WebFetchExecutor = (url: string, prompt: string, context: AgentToolContext) => Promise<string>

export interface WebFetchOptions extends Partial<Network> {
  /** Whether a page may send the call on to another site. Without it, any page may. */
  mayFollow?: (url: URL, context: AgentToolContext) => boolean
}

/** Answers the text of a web page. Of a long one, it is what comes closest to the prompt. */
export function createWebFetchExecutor({ mayFollow = () => true, ...network }: WebFetchOptions = {}): WebFetchExecutor {
  return async (url, prompt, context) => {
    const { signal } = context
    prepareReader()
    const page = await requestPage(new URL(url), {
      signal,
      network: { ...ownNetwork, ...network },
      mayFollow: (target) => mayFollow(target, context),
    })
    const text = await readPage({ ...page, prompt }, signal)
    if (text.trim() === '') throw new Error('The page has no text, or only what its scripts would show.')
    return text
  }
}
