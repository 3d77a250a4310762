/*
 * Finds out whether what stands before the conversation is the same as in the session's previous
 * request, which a prompt cache depends on. The request is reduced to a prefix, compared segment
 * by segment with the remembered one, classified, counted and kept as the latest diagnosis.
 * Sessions, counters and the latest diagnosis are held for the whole process. The messages
 * themselves are not compared.
 */
import { createHash } from 'node:crypto'
import {
  type PromptCacheDiagnosis,
  type PromptCacheMetrics,
  safeJsonStringify,
  type ToolDescription,
} from '@loomdesk/engine-shared'
import { shouldApplyPromptCache } from '../reasoning/index.ts'
import type { GatewayRequest, ProviderCallContext } from '../request/index.ts'

type Metadata = GatewayRequest['metadata']

/** What stands before the conversation in a request, as digests. */
interface Prefix {
  systemPrompt: string
  tools: string
  model: string
  /**
   * The whole reasoning setting as JSON text, which is "{}" for a request without one.
   */
  effort: string
  betaHeaders: string
  rules: string
  cacheControl: string
  memory: string
  attachments: string
  /** The tools without their order. */
  toolsSet: string
}

/**
 * Changed segments are reported in this order. The toolsSet field is left out, since it serves
 * only to tell a new order of the tools from a real change.
 */
const SEGMENTS = [
  'systemPrompt',
  'rules',
  'tools',
  'model',
  'effort',
  'cacheControl',
  'memory',
  'attachments',
  'betaHeaders',
] as const
/**
 * The word must stand between hyphens, underscores or the ends of the name: "anthropic-beta"
 * matches, "x-alphabeta" does not.
 */
const BETA_HEADER = /(?:^|[-_])(?:beta|preview)(?:$|[-_])/i
const MAX_SESSIONS = 100

const metrics: PromptCacheMetrics = {
  observations: 0,
  baselines: 0,
  stable: 0,
  legitimateChanges: 0,
  reorders: 0,
  notSupported: 0,
}
/**
 * The satisfies clause makes a new classification fail to compile until it has a counter.
 */
const COUNTERS = {
  baseline: 'baselines',
  stable: 'stable',
  legitimate_change: 'legitimateChanges',
  reorder: 'reorders',
  not_supported: 'notSupported',
} as const satisfies Record<PromptCacheDiagnosis['classification'], keyof PromptCacheMetrics>

let latest: PromptCacheDiagnosis | undefined
/** The last request of each session, the ones longest ago first. */
const previous = new Map<string, { prefix: Prefix; sequence: number }>()
/** The tools of a session are the same from request to request, and large. */
const digestedTools = new WeakMap<object, { name: string; description: string; digest: string }>()

/**
 * Hands out a copy, so that a caller cannot change the counters.
 */
export const getPromptCacheMetrics = (): PromptCacheMetrics => ({ ...metrics })

export const getLatestPromptCacheDiagnostic = (): PromptCacheDiagnosis | undefined => latest

/**
 * Compares a request with the one before it in its session, and notes why the provider's prompt cache held or broke. A
 * question that belongs to no session has none to be compared with.
 */
export function diagnosePromptCache(
  request: GatewayRequest,
  context: ProviderCallContext,
): PromptCacheDiagnosis | undefined {
  const session = request.metadata?.sessionId
  if (typeof session !== 'string') return undefined
  // Must be read before remember() puts the present request in its place.
  const before = previous.get(session)
  const now = { prefix: digestPrefix(request, context), sequence: (before?.sequence ?? 0) + 1 }
  remember(session, now)

  const isMarked = shouldApplyPromptCache(request, context)
  // Unknown capabilities count as having a cache, while a known list must name it, even an empty
  // one. A request that is marked for caching counts in either case.
  const hasCache = isMarked || (context.model.capabilities?.includes('prompt-cache') ?? true)
  const changedSegments = before ? SEGMENTS.filter((name) => before.prefix[name] !== now.prefix[name]) : []
  // A model without a cache is "not_supported" from its first request on, so that request does not
  // count as a baseline.
  const classification = hasCache ? classify(before?.prefix, now.prefix, changedSegments) : 'not_supported'
  metrics.observations += 1
  metrics[COUNTERS[classification]] += 1
  latest = {
    providerId: context.config.routingProviderId ?? request.providerId,
    accountId: context.config.accountId,
    strategy: findStrategy(request.metadata) ?? (isMarked ? 'provider-marked' : 'unknown'),
    classification,
    changedSegments,
    sequence: now.sequence,
  }
  return latest
}

function classify(
  before: Prefix | undefined,
  now: Prefix,
  changedSegments: readonly string[],
): PromptCacheDiagnosis['classification'] {
  if (!before) return 'baseline'
  if (changedSegments.length === 0) return 'stable'
  // The joined text equals "tools" only if that is the sole change. From [read, write] to [write,
  // read] the tools digest changes and the toolsSet digest does not, which makes it a reorder.
  const onlyTools = changedSegments.join() === 'tools'
  return onlyTools && before.toolsSet === now.toolsSet ? 'reorder' : 'legitimate_change'
}

function remember(session: string, request: { prefix: Prefix; sequence: number }): void {
  // A Map keeps a key in its old place when it is set again, so deleting it first moves the
  // session to the end. The first key is then the session idle for longest, and it goes when a
  // 101st comes in. If it returns, it starts over with a baseline and sequence 1.
  previous.delete(session)
  previous.set(session, request)
  const [oldest = ''] = previous.keys()
  if (previous.size > MAX_SESSIONS) previous.delete(oldest)
}

function findStrategy({ cacheStrategy, promptCacheStrategy, cache_strategy }: Metadata = {}): string | undefined {
  // The first name with any text in it wins. Blank ones and values that are not strings are passed
  // over.
  const named = [cacheStrategy, promptCacheStrategy, cache_strategy]
  return named.map((name) => (typeof name === 'string' ? name.trim() : '')).find(Boolean)
}

function digestPrefix(
  { systemPrompt = '', tools = [], modelId, reasoning, metadata = {} }: GatewayRequest,
  { config }: ProviderCallContext,
): Prefix {
  // Base64 has no comma, so the joined digests cannot run into one another.
  const toolDigests = tools.map(digestTool)
  // Hosts tell what else stands there, each under a name of its own.
  const digestFirst = (...names: string[]) =>
    digest(safeJsonStringify(names.map((name) => metadata[name]).find((value) => value !== undefined)))
  const betaHeaders = Object.entries(config.headers ?? {}).filter(([name]) => BETA_HEADER.test(name))
  return {
    systemPrompt: digest(systemPrompt),
    tools: digest(toolDigests.join()),
    toolsSet: digest(toolDigests.toSorted().join()),
    model: modelId,
    effort: JSON.stringify(reasoning ?? {}),
    betaHeaders: digest(JSON.stringify(betaHeaders)),
    rules: digestFirst('rules', 'instructionRules', 'systemRules'),
    cacheControl: digestFirst('cacheControl', 'cache_control'),
    memory: digestFirst('memory', 'memoryIndex', 'memoryHash', 'memory_index'),
    attachments: digestFirst('attachments', 'attachmentManifest', 'attachmentHashes'),
  }
}

function digestTool({ name, description, inputSchema }: ToolDescription): string {
  // The schema object is the key, but tools may share one, so the name and the description must
  // match as well. A schema must not be changed in place, because its old digest would still be
  // found here.
  const known = digestedTools.get(inputSchema)
  if (known?.name === name && known.description === description) return known.digest
  const tool = { name, description, digest: digest(JSON.stringify([name, description, inputSchema])) }
  digestedTools.set(inputSchema, tool)
  return tool.digest
}

function digest(text: string): string {
  return createHash('sha256').update(text).digest('base64')
}
