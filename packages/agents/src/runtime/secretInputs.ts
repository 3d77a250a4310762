import { replaceFields, safeJsonStringify } from '@loomdesk/engine-shared'

const markerPattern = /^\[secret [0-9a-f]{8}\]$/

/** Keeps the secrets that a model wrote into its calls from everybody but the tools that they are for. */
export class SecretInputs {
  /** By the secret as JSON, so that a repeated call looks the same. */
  readonly #markers = new Map<string, string>()

  withhold(input: unknown, fields: readonly string[]): unknown {
    return replaceFields(input, fields, (value) => {
      if (isMarker(value)) return value
      const secret = safeJsonStringify(value)
      const marker = this.#markers.get(secret) ?? `[secret ${crypto.randomUUID().slice(0, 8)}]`
      this.#markers.set(secret, marker)
      return marker
    })
  }

  /** Also for a model that calls again with what it sees of its earlier call. */
  reveal(input: unknown, fields: readonly string[]): unknown {
    return replaceFields(input, fields, (value) => {
      if (!isMarker(value)) return value
      const secret = [...this.#markers].find(([, marker]) => marker === value)?.[0]
      if (secret === undefined) throw new Error(`${value} is no longer known. Ask the user for the secret itself.`)
      return JSON.parse(secret)
    })
  }
}

function isMarker(value: unknown): value is string {
  return typeof value === 'string' && markerPattern.test(value)
}
