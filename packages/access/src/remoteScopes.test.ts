/*
 * Checks which held scopes cover a needed one, and which texts are refused as scopes for a device.
 */
import { expect, test } from 'vitest'
import { findUnknownRemoteScopes, scopeMatches } from './index.ts'

// Without "*" both texts have to be equal. The dot in the last row has to be taken literally: as
// part of a regular expression, "s.*" would match "sessions:list".
test.each([
  { held: '*', needed: 'sessions:list', covers: true },
  { held: 'session:s1:read', needed: 'session:s1:read', covers: true },
  { held: 'session:s1:read', needed: 'session:s1:send', covers: false },
  { held: 'session:*:read', needed: 'session:s1:read', covers: true },
  { held: 'session:*:read', needed: 'session:s1:stop', covers: false },
  { held: 'session:*:read', needed: 'sessions:list', covers: false },
  { held: 'schedules:*', needed: 'schedules:run', covers: true },
  // Whoever may do some things may not do what only "*" allows.
  { held: 'session:*', needed: '*', covers: false },
  { held: 's.*', needed: 'sessions:list', covers: false },
])('a device with "$held" may do what needs "$needed": $covers', ({ held, needed, covers }) => {
  expect(scopeMatches(held, needed)).toBe(covers)
})

// The unknown ones fail for different reasons: "delete" is no verb, "session::read" has no id, and
// no known scope starts with "secrets:". The answer has to keep their order.
test('only scopes that can cover something are given to a device', () => {
  const known = ['*', 'session:*:read', 'schedules:*', 'providers:write', 'session:s1:stop']
  const unknown = ['session:s1:delete', 'session::read', 'secrets:*', 'everything', '']
  expect(findUnknownRemoteScopes([...known, ...unknown])).toEqual(unknown)
})
