/*
 * Checks how a session's model configuration is put together from its own choices and the settings
 * stored for its provider, and how the headers and account id for the ChatGPT back end are found.
 * The stored settings come from small in-memory sources, and the tokens are built by a helper at
 * the end. No request is sent.
 */
import { expect, test } from 'vitest'
import {
  buildOpenAICodexHeaders,
  buildProviderConfig,
  deriveOpenAICodexAccountId,
  type SavedProviderSettings,
  type SessionModelConfig,
} from './index.ts'

const session = { providerId: 'p', modelId: 'm' }
const stored: SavedProviderSettings = {
  provider: 'p',
  model: 'old',
  apiKey: 'stored-key',
  baseUrl: 'https://stored.example',
  headers: { a: '1' },
  reasoning: { effort: 'high', budgetTokens: 9 },
  region: 'eu',
  auth: { accessToken: 'secret' },
}

// The last column lists what is expected beyond the two ids in `session`. The stored model 'old'
// and the stored access token turn up in no row, so a session's model wins and the token does not
// leak into the result. Headers are replaced as a whole: { b: '2' } does not gain the stored a:
// '1'.
test.each<[string, Partial<SessionModelConfig>, SavedProviderSettings | undefined, object]>([
  ['nothing stored', { apiKey: 'k' }, undefined, { apiKey: 'k' }],
  [
    'the session leaves things open',
    {},
    stored,
    {
      apiKey: 'stored-key',
      baseUrl: 'https://stored.example',
      headers: { a: '1' },
      reasoningEffort: 'high',
      thinkingBudgetTokens: 9,
      region: 'eu',
    },
  ],
  [
    'the session has its own choices',
    { apiKey: 'k', baseUrl: 'https://own.example', headers: { b: '2' }, thinking: false },
    stored,
    {
      apiKey: 'k',
      baseUrl: 'https://own.example',
      headers: { b: '2' },
      thinking: false,
      reasoningEffort: 'high',
      thinkingBudgetTokens: 9,
      region: 'eu',
    },
  ],
  [
    'a provider config of the session counts most, where it says something',
    { apiKey: 'k', providerConfig: { providerId: 'p', apiKey: 'mine', region: undefined } },
    { provider: 'p', region: 'eu' },
    { apiKey: 'mine', region: 'eu' },
  ],
  ['but not one of another provider', { providerConfig: { providerId: 'q', apiKey: 'mine' } }, undefined, {}],
])('the way to a model: %s', (_name, config, settings, expected) => {
  // The source answers with the same settings whatever id it is asked for. The strict comparison
  // also tells an absent key from one that is undefined, so an option that nobody chose has to be
  // left out.
  const built = buildProviderConfig({ ...session, ...config }, 's1', { getProviderSettings: () => settings })
  expect(built).toStrictEqual({ ...session, ...expected })
})

test('catalogue options are laid over the defaults, and the nearest HTTP client is used', () => {
  const source = { getProviderSettings: () => ({ provider: 'p', modelCatalog: { ttl: 5 } }) }
  // Three separate functions, so that `toBe` can tell by identity which one was picked. None of
  // them is called.
  const [own, given, fallback] = [1, 2, 3].map((): typeof fetch => async () => new Response())
  const config = { ...session, fetch: own, providerConfig: { providerId: 'p', fetch: given } }
  const built = buildProviderConfig(config, 's1', source, { ttl: 1, url: 'u' }, fallback)
  // The stored ttl of 5 replaces the default 1, while the url is kept from the defaults.
  expect(built).toMatchObject({ modelCatalog: { ttl: 5, url: 'u' }, fetch: own })
  expect(buildProviderConfig({ ...config, fetch: undefined }, 's1', source, undefined, fallback).fetch).toBe(given)
  expect(buildProviderConfig(session, 's1', source, undefined, fallback).fetch).toBe(fallback)
})

test('the ChatGPT back end learns the session and the account', () => {
  // The account id given below is blank, so the account has to come from the token's first
  // organization.
  const accessToken = token({ organizations: [{ id: 'org' }] })
  const storedHeaders = { originator: 'x', kept: '1' }
  expect(buildOpenAICodexHeaders({ sessionId: 's1', storedHeaders, accountId: ' ', accessToken })).toEqual({
    originator: 'tarvo',
    kept: '1',
    session_id: 's1',
    'User-Agent': expect.stringMatching(/^Tarvo\//),
    'ChatGPT-Account-Id': 'org',
  })
  const codex = { providerId: 'openai-codex', modelId: 'm' }
  const auth = { accountId: ' acc ' }
  const built = buildProviderConfig(codex, 's1', { getProviderSettings: () => ({ provider: 'openai-codex', auth }) })
  expect(built.headers).toMatchObject({ 'ChatGPT-Account-Id': 'acc' })
})

test('an account is read only from a whole token', () => {
  const claim = { 'https://api.openai.com/auth': { chatgpt_account_id: 'a' }, chatgpt_account_id: 'b' }
  expect(deriveOpenAICodexAccountId(token(claim))).toBe('a')
  expect(deriveOpenAICodexAccountId(token({ chatgpt_account_id: 'b' }))).toBe('b')
  // The middle of 'a.b.c' holds no JSON, and the last value has a fourth part although its payload
  // could be read.
  for (const broken of [undefined, ' ', 'sk-key', 'a.b.c', `${token(claim)}.d`]) {
    expect(deriveOpenAICodexAccountId(broken)).toBeUndefined()
  }
})

function token(payload: object): string {
  // Just the middle part carries data. The other two are plain words, so these tests pass only
  // while no signature is checked.
  return `head.${Buffer.from(JSON.stringify(payload)).toString('base64url')}.signature`
}
