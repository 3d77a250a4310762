const MAX_IDEMPOTENCY_KEY_LENGTH = 256
const IDEMPOTENCY_KEY_PATTERN = /^[A-Za-z0-9._:-]+$/

export class IdempotencyKeyError extends Error {
  override name = 'IdempotencyKeyError'
}

/** Answers the trimmed key by which a repeated change is recognised. */
export function createIdempotencyKey(raw: string): string {
  const key = raw.trim()
  if (key.length > MAX_IDEMPOTENCY_KEY_LENGTH || !IDEMPOTENCY_KEY_PATTERN.test(key)) {
    throw new IdempotencyKeyError(
      "Idempotency keys must be 1-256 characters and contain only letters, numbers, '.', '_', ':' or '-'.",
    )
  }
  return key
}
