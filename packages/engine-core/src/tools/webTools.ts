/*
 * Defines the tool that fetches web pages, from the shape of its input to the merging of its
 * results. One schema serves both the declaration and the tool, so the sites that are announced
 * come from the same requests that are run.
 */
import { createTool, type AgentTool, type ToolDeclaration } from '@loomdesk/engine-shared'
import { z } from 'zod'
import type { WebFetchExecutor } from '../web/index.ts'
import type { ToolConfiguration } from './toolConfiguration.ts'
import { reportOperation, runWithin } from './toolOperation.ts'

const webFetchInputSchema = z.object({
  requests: z
    .array(
      z.object({
        url: z.string().min(1).describe('A full web address.'),
        prompt: z.string().describe('What to look for. It decides which parts of a long page are returned.'),
      }),
    )
    .min(1)
    .max(10),
})

export const webFetchDeclaration: ToolDeclaration = {
  owner: 'application',
  effects: ['network'],
  sites(input) {
    // Malformed input does not throw here; it leaves data undefined and the list of sites empty.
    const { data } = webFetchInputSchema.safeParse(input)
    // Two pages on one host count once. An address that cannot be parsed or has no host stands for
    // itself.
    return [...new Set(data?.requests.map(({ url }) => URL.parse(url)?.host || url))]
  },
  repeatable: true,
  parallel: true,
}

export function createWebFetchTool(
  webFetch: WebFetchExecutor,
  { webFetchTimeoutMs = 30_000 }: ToolConfiguration = {},
): AgentTool {
  // The whole call gets twice the limit of a page, 60 seconds by default, so slow pages are
  // reported singly before the call itself runs out.
  return createTool({
    name: 'fetch_web_content',
    description:
      'Fetch content from URLs and analyze them using the provided prompts. Use for retrieving documentation, API references, or any web content. Each request includes a URL and a prompt describing what information to extract. Fetch independent URLs together in one call, and call this tool in the same response as other independent tool calls.',
    inputSchema: webFetchInputSchema,
    declaration: webFetchDeclaration,
    timeoutMs: 2 * webFetchTimeoutMs,
    maxRetries: 2,
    execute({ requests }, context) {
      const runs = requests.map(({ url, prompt }) => {
        const work = runWithin('Web fetch', webFetchTimeoutMs, context, (bounded) => webFetch(url, prompt, bounded))
        return reportOperation(url, 'Error fetching web content', work)
      })
      // Rejections have already become results, so one failed page does not discard the others,
      // and the order of the requests is kept.
      return Promise.all(runs)
    },
  })
}
