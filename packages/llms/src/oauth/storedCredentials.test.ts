/*
 * Checks both directions between stored provider settings and credentials: reading with trimming
 * and a derived expiry, and merging a new sign-in over an old one without saving it.
 */
import { expect, test } from 'vitest'
import { createCredentialsFromSettings, saveOAuthCredentials } from './storedCredentials.ts'

/**
 * Its exp is in seconds; the expiry expected below is the same moment in milliseconds.
 */
const token = `head.${Buffer.from('{"exp":2000000000}').toString('base64url')}.signature`

// The rows: blanks are trimmed, an expiry of 0 gives way to the token's own, and a blank refresh
// token or no auth at all means nobody is signed in.
test.each([
  [
    { accessToken: ' t ', refreshToken: ' r ', expiresAt: 5 },
    { access: 't', refresh: 'r', expires: 5 },
  ],
  [
    { accessToken: token, refreshToken: 'r', expiresAt: 0 },
    { access: token, refresh: 'r', expires: 2_000_000_000_000 },
  ],
  [{ accessToken: 't', refreshToken: ' ' }, undefined],
  [undefined, undefined],
])('a stored sign-in %o', (auth, expected) => {
  expect(createCredentialsFromSettings({ auth })).toEqual(expected)
})

test('one of unknown age is refreshed first', () => {
  const credentials = createCredentialsFromSettings({ auth: { accessToken: 't', refreshToken: 'r' } })
  expect(credentials?.expires).toBeLessThan(Date.now())
})

test('another sign-in leaves nothing of the account before, and keeps the rest', () => {
  const settings = { provider: 'p', model: 'm', auth: { accessToken: 'old', accountId: 'old', apiKey: 'kept' } }
  const merged = saveOAuthCredentials({
    manager: { saveProviderSettings: () => expect.unreachable() },
    settings,
    credentials: { access: 't', refresh: 'r', expires: 5 },
    storageProviderId: 'q',
    save: false,
  })
  const auth = { accessToken: 't', refreshToken: 'r', expiresAt: 5, apiKey: 'kept' }
  // Strict equality also rejects an accountId that is present but undefined, so the old account
  // has to be gone entirely.
  expect(merged).toStrictEqual({ provider: 'q', model: 'm', auth })
})
