const marker = /⟦i18n:([\w.-]+)(?: ([^⟧]*))?⟧/

/**
 * Builds an error that the interface shows in the person's language: its message carries, behind the readable text, the
 * key of the translation and its parameters. The mark is part of the message because only that crosses every transport.
 */
export function localizedError(message: string, key: string, params?: Record<string, unknown>, cause?: unknown): Error {
  return new Error(localizedText(message, key, params), { cause })
}

/** The message of such an error, for errors of a class of their own. */
export function localizedText(message: string, key: string, params?: Record<string, unknown>): string {
  // A closing bracket in a parameter would end the mark too early.
  const text = params ? ` ${JSON.stringify(params).replaceAll('⟧', String.raw`\u27e7`)}` : ''
  return `${message} ⟦i18n:${key}${text}⟧`
}

/** The readable text alone. */
export function withoutMark(message: string): string {
  return message.replace(/ ?⟦i18n:[^⟧]*⟧/, '')
}

/** Finds the key and the parameters in an error's message, or nothing when the message is to be shown as it is. */
export function parseLocalizedError(message: string): { key: string; params?: Record<string, unknown> } | undefined {
  const [, key, text] = marker.exec(message) ?? []
  if (!key) return undefined
  if (!text) return { key }
  const params: unknown = JSON.parse(text)
  if (typeof params !== 'object' || params === null || Array.isArray(params)) {
    throw new Error(`Localized error "${key}" carries malformed parameters`)
  }
  return { key, params: params as Record<string, unknown> }
}
