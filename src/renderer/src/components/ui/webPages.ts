import { isRecord } from '@loomdesk/engine-shared/browser'

/** The addresses that a call wants to read. */
export function listPages(input: unknown): string[] {
  const requests: unknown[] = isRecord(input) && Array.isArray(input.requests) ? input.requests : [input]
  return requests.flatMap((request) => (isRecord(request) && typeof request.url === 'string' ? request.url : []))
}

/** People know a page by its site. */
export function nameSites(input: unknown): string | undefined {
  const sites = new Set(listPages(input).map((url) => URL.parse(url)?.host || url))
  return sites.size > 0 ? [...sites].join(', ') : undefined
}
