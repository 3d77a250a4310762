/*
 * Converts a sign-in between the stored JSON, the service's answer and the status shown to the
 * rest of the application. Both readers produce a `StoredSignIn` and share `parseAuthUser`, so a
 * user is held to the same rules wherever it comes from. The functions keep no state and get the
 * time from their caller.
 */
import { isRecord, parseJson } from '@loomdesk/engine-shared'
import { COUNTRY_CODES } from '@loomdesk/ipc/constants/auth'
import type { AccountUser, AuthSessionStatus } from '@loomdesk/ipc/areas/auth'
import { unreadableAnswer } from './callAccountsService.ts'

export const AUTH_SESSION_SECRET_ID = 'auth.session'

/** The session as the secret store keeps it, in JSON. */
export interface StoredSignIn {
  token: string
  user: AccountUser
  /** Null until the service has said it. */
  expiresAt: string | null
  lastVerifiedAt: string
  /** The setting with the service's address at sign-in: no other service may see the token. */
  baseUrl?: string
}

/**
 * Works out the status from the stored record alone, without asking the service. `unverified` is
 * passed on only for a live session; the signed-out answers set it to false.
 */
export function statusFromStored(
  stored: StoredSignIn | null,
  nowMs: number,
  unverified: boolean,
): Omit<AuthSessionStatus, 'local'> {
  if (!stored) return { signedIn: false, user: null, expiresAt: null, lastVerifiedAt: null, unverified: false }
  const { user, expiresAt, lastVerifiedAt } = stored
  // A session ends at the very millisecond of its expiry: with an expiry of 5000, `nowMs` 4999 is
  // signed in and 5000 is not. An expiry of null does not end it. An expired session keeps its two
  // times in the status, unlike a missing one.
  if (expiresAt !== null && Date.parse(expiresAt) <= nowMs) {
    return { signedIn: false, user: null, expiresAt, lastVerifiedAt, unverified: false }
  }
  return { signedIn: true, user, expiresAt, lastVerifiedAt, unverified }
}

/** Reads a stored sign-in. Errors never quote the text, which holds the token. */
export function parseStoredSession(text: string, nowIso: string): StoredSignIn {
  const record = parseRecord(text)
  if (!record) throw new Error('el registro de sesión no es un objeto')
  const { token, user, expiresAt, lastVerifiedAt, baseUrl } = record
  if (typeof token !== 'string') throw new Error('al registro de sesión le falta el testigo')
  // Tolerant of gaps outside the token and the user: a missing expiry becomes null, a missing
  // check time becomes `nowIso`, and `baseUrl` is left out altogether unless it is a string.
  return {
    token,
    user: parseAuthUser(user, isRecord(user) ? textOrNull(user.lastLoginAt) : null),
    expiresAt: textOrNull(expiresAt),
    lastVerifiedAt: textOrNull(lastVerifiedAt) ?? nowIso,
    ...(typeof baseUrl === 'string' && { baseUrl }),
  }
}

/** Reads the service's answer to "/get-session". Null: the service does not know the session any more. */
export function parseSessionEnvelope(raw: unknown, token: string, nowIso: string): StoredSignIn | null {
  // Null is kept for a session that is gone. An answer of the wrong shape throws instead, so that
  // a faulty reply is not taken for a sign-out.
  if (raw === null || raw === undefined) return null
  if (!isRecord(raw)) throw unreadableAnswer('el servicio de cuentas devolvió una sesión ilegible')
  const { session, user } = raw
  if (session === null || session === undefined) return null
  if (!isRecord(session)) throw unreadableAnswer('el servicio de cuentas devolvió una sesión ilegible')
  if (typeof session.expiresAt !== 'string') {
    throw unreadableAnswer('el servicio de cuentas no devolvió la caducidad de la sesión')
  }
  // The start of the session counts as the last login. The result has no `baseUrl`, which a caller
  // that stores the record must add itself.
  return {
    token,
    user: parseAuthUser(user, textOrNull(session.createdAt)),
    expiresAt: session.expiresAt,
    lastVerifiedAt: nowIso,
  }
}

/**
 * `lastLoginAt` is a parameter because the two sources differ: the stored record has it inside the
 * user, the service's answer in the session.
 */
export function parseAuthUser(raw: unknown, lastLoginAt: string | null): AccountUser {
  if (!isRecord(raw)) throw unreadableAnswer('el servicio de cuentas no devolvió un usuario')
  const { id, email, createdAt, emailVerified, name, lastName, country } = raw
  if (
    typeof id !== 'string' ||
    typeof email !== 'string' ||
    typeof createdAt !== 'string' ||
    typeof emailVerified !== 'boolean'
  ) {
    throw unreadableAnswer('el usuario devuelto por el servicio de cuentas está incompleto')
  }
  // A country outside `COUNTRY_CODES` becomes null rather than an error.
  return {
    id,
    // Older accounts have no names.
    name: textOrNull(name) ?? '',
    lastName: textOrNull(lastName) ?? '',
    country: typeof country === 'string' && COUNTRY_CODES.includes(country) ? country : null,
    email,
    emailVerified,
    createdAt,
    lastLoginAt,
  }
}

/**
 * Treats a field of the wrong type like a missing one; an empty string stays as it is.
 */
function textOrNull(value: unknown): string | null {
  return typeof value === 'string' ? value : null
}

function parseRecord(text: string): Record<string, unknown> | undefined {
  const value = parseJson(text)
  return isRecord(value) ? value : undefined
}
