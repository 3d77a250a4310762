/** What a paired device may be allowed beyond single sessions. */
export const KNOWN_REMOTE_SCOPES = [
  'sessions:list',
  'schedules:read',
  'schedules:write',
  'schedules:run',
  'files:read',
  'artifacts:write',
  'artifacts:upload',
  'auth:read',
  'providers:read',
  'providers:write',
  'host:capabilities',
  'diagnostics:read',
] as const

const SESSION_SCOPE_PREFIX = 'session:'
const SESSION_SCOPE_PATTERN = /^session:[^]+:(read|send|write|stop)$/

/** What a device may do with a session. "write" changes its work, such as its settings and what its agent may do. */
export type SessionVerb = 'read' | 'send' | 'write' | 'stop'

/** What one request needs. Only a device that may do everything holds "*". */
export type RemoteScope = '*' | (typeof KNOWN_REMOTE_SCOPES)[number] | `session:${string}:${SessionVerb}`

/** Whether a scope that a device holds covers one that a request needs. "*" in it stands for any text. */
export function scopeMatches(held: string, needed: string): boolean {
  if (!held.includes('*')) return held === needed
  const pattern = held.split('*').map((text) => text.replaceAll(/\W/g, String.raw`\$&`))
  return new RegExp(`^${pattern.join('[^]*')}$`).test(needed)
}

/** Whether a person can give a device this scope: one that exists, or one with "*" that could cover such a one. */
export function isKnownRemoteScope(scope: string): boolean {
  const [start = '', ...rest] = scope.split('*')
  if (rest.length > 0) return [SESSION_SCOPE_PREFIX, ...KNOWN_REMOTE_SCOPES].some((known) => known.startsWith(start))
  return KNOWN_REMOTE_SCOPES.some((known) => known === scope) || SESSION_SCOPE_PATTERN.test(scope)
}

export function findUnknownRemoteScopes(scopes: readonly string[]): string[] {
  return scopes.filter((scope) => !isKnownRemoteScope(scope))
}
