import type { AgentToolContext } from '@loomdesk/engine-shared'
import { ownNetwork, type Network } from './networkGuard.ts'
import { prepareReader, readPage } from './readPage.ts'
import { requestPage } from './requestPage.ts'

export type WebFetchExecutor = (url: string, prompt: string, context: AgentToolContext) => Promise<string>

/** Answers the text of a web page. Of a long one, it is what comes closest to the prompt. */
export function createWebFetchExecutor(network: Partial<Network> = {}): WebFetchExecutor {
  return async (url, prompt, { signal }) => {
    prepareReader()
    const page = await requestPage(new URL(url), signal, { ...ownNetwork, ...network })
    const text = await readPage({ ...page, prompt }, signal)
    if (text.trim() === '') throw new Error('The page has no text, or only what its scripts would show.')
    return text
  }
}
