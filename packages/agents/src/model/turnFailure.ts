import {
  type FailureKind,
  isContextOverflow,
  isRecord,
  type StructuredError,
  type TurnFailure,
} from '@loomdesk/engine-shared'
import { isConnectionFailure, normalizeProviderError } from './providerFailure.ts'

/** Providers refuse many things with one status. Their words tell what it is about. */
const KIND_OF_REFUSAL: [RegExp, FailureKind][] = [
  [/(?<![\w-])(?:images?|image_url|vision|multi-?modal)(?![\w-])/i, 'images'],
  [/insufficient[ _](?:quota|credits?|balance|funds)|credit balance|exceeded your current quota/i, 'credit'],
  [/\bmodels?\b.{0,120}\b(?:not|deprecated|retired)\b|\b(?:not a valid|unknown|invalid|no such) model\b/i, 'model'],
]

const KIND_OF_REASON: Partial<Record<StructuredError['reasonCode'], FailureKind>> = {
  quota_exceeded: 'credit',
  unauthorized: 'key',
  rate_limited: 'busy',
  timeout: 'connection',
  connection_closed: 'connection',
}

/** With these, servers that know only text complain of the form of a request in which an image was. */
const REFUSED_FORM = [400, 415, 422]

/** A shorter wait is over before anybody has read of it. */
const TELLING_WAIT_MS = 60_000

/** Says why a run has failed, and until when the provider wants to be left alone. */
export function describeTurnFailure(error: Error, now: number): TurnFailure {
  const { message } = error
  // The "finish" event of the answer.
  const { status: given, retryAfterMs = 0, failureKind, hadImages } = isRecord(error.cause) ? error.cause : {}
  const status = typeof given === 'number' ? given : undefined
  // The host may say by itself what its refusal is about.
  const isKnown = failureKind === 'images' || failureKind === 'window'
  const kind = isKnown ? failureKind : findFailureKind(message, status)
  const mayBeImages = !kind && hadImages === true && status !== undefined && REFUSED_FORM.includes(status)
  return {
    kind,
    ...(mayBeImages && { mayBeImages }),
    message,
    ...(Number(retryAfterMs) >= TELLING_WAIT_MS && { retryAt: now + Number(retryAfterMs) }),
  }
}

function findFailureKind(message: string, status: number | undefined): FailureKind | undefined {
  if (isContextOverflow(message)) return 'context'
  const isRefusal = status !== undefined && status < 500
  const refused = isRefusal ? KIND_OF_REFUSAL.find(([words]) => words.test(message))?.[1] : undefined
  if (refused) return refused
  const { reasonCode } = normalizeProviderError({ message, status })
  if (reasonCode === 'unavailable') return isConnectionFailure(message) ? 'connection' : 'busy'
  return KIND_OF_REASON[reasonCode]
}
