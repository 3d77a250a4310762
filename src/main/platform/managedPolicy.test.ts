import { expect, test } from 'vitest'
import {
  assertNotManaged,
  effectiveManagedGatewayPolicy,
  effectiveManagedIdentityGrants,
  effectiveManagedPluginTrustPolicy,
  effectiveManagedSettings,
  effectiveMcpServerPolicy,
  managedSettings,
  resolveManagedModelRoute,
} from './managedPolicy.ts'

const configWith = (fields: unknown, managedPolicy = true) => ({ settingsSync: { base: { managedPolicy, fields } } })

test('the strongest layer decides a setting, and what the organisation sets directly wins over all layers', () => {
  const layers = {
    server: { language: 'es', 'organization.maxEffort': 'low' },
    user: { language: 'en', 'git.authorName': 'Ana', unheardOf: 1 },
  }
  const config = configWith({ 'organization.policyLayers': layers, 'organization.maxEffort': 'high', language: 'fr' })
  expect(effectiveManagedSettings(config)).toEqual({
    language: { value: 'es', source: 'server' },
    'git.authorName': { value: 'Ana', source: 'user' },
    'organization.maxEffort': { value: 'high', source: 'organization' },
  })
  expect(managedSettings(config)).toEqual({ language: 'es', 'git.authorName': 'Ana', 'organization.maxEffort': 'high' })
})

test('without a managed policy nothing is imposed, and no model is granted', () => {
  for (const config of [{}, { settingsSync: {} }, configWith({ 'organization.maxEffort': 'high' }, false)]) {
    expect(effectiveManagedSettings(config)).toEqual({})
    expect(effectiveManagedIdentityGrants(config)).toBeUndefined()
    expect(effectiveMcpServerPolicy(config)).toEqual({})
    expect(effectiveManagedPluginTrustPolicy(config)).toBeUndefined()
    expect(effectiveManagedGatewayPolicy(config)).toBeUndefined()
    expect(() => resolveManagedModelRoute('p', 'm', config)).toThrow('Managed model grants are unavailable.')
  }
})

test('the policies are read with their texts trimmed', () => {
  const config = configWith({
    'organization.allowedMCPServers': [' files '],
    'organization.deniedMCPServers': ['shell'],
    'organization.pluginMinVersions': { acme: '>=1.2.0' },
    'organization.pluginMaxVersions': { ' acme': '<2.0.0 ' },
    'organization.trustedPluginPublicKeys': ['key'],
  })
  expect(effectiveMcpServerPolicy(config)).toEqual({ allowedNames: ['files'], deniedNames: ['shell'] })
  expect(effectiveManagedPluginTrustPolicy(config)).toEqual({
    minVersions: { acme: '>=1.2.0' },
    maxVersions: { acme: '<2.0.0' },
    trustedPublicKeys: ['key'],
  })
})

const gateway = { credentialRefs: {}, discoveryEndpoints: [], routes: [], maxTokens: 0, maxCostUsd: 0 }
const grants = { tools: [], environments: [], modes: [], roles: [], groups: [] }

// A malformed policy that reads as no policy would lift the organisation's restriction.
test.each([
  [effectiveManagedSettings, null, 'Managed policy fields must be an object.'],
  [effectiveManagedSettings, { 'organization.policyLayers': [] }, 'Managed policy layers must be an object.'],
  [
    effectiveManagedSettings,
    { 'organization.policyLayers': { user: null } },
    'Managed policy layer "user" must be an object.',
  ],
  [
    effectiveManagedIdentityGrants,
    { 'organization.identityGrants': null },
    'Managed identity grants must be an object.',
  ],
  [
    effectiveManagedIdentityGrants,
    { 'organization.identityGrants': { ...grants, modes: [' '] } },
    'Managed identity grants field "modes" must be a string list.',
  ],
  [
    effectiveMcpServerPolicy,
    { 'organization.allowedMCPServers': ['files', ''] },
    'Managed MCP policy field "organization.allowedMCPServers" must be a string list without blank entries.',
  ],
  [
    effectiveManagedPluginTrustPolicy,
    { 'organization.pluginMinVersions': { acme: '' } },
    'Managed plugin policy field "organization.pluginMinVersions" must be a non-empty string map.',
  ],
  [
    effectiveManagedPluginTrustPolicy,
    { 'organization.trustedPluginPublicKeys': 'key' },
    'Managed plugin policy field "organization.trustedPluginPublicKeys" must be a string list without blank entries.',
  ],
  [effectiveManagedGatewayPolicy, { 'organization.gatewayPolicy': [] }, 'Managed gateway policy must be an object.'],
  [
    effectiveManagedGatewayPolicy,
    { 'organization.gatewayPolicy': { ...gateway, routes: [{ model: 'fast', providerId: 'corp' }] } },
    'Managed gateway policy is incomplete.',
  ],
])('%o refuses %j', (read, fields, message) => {
  expect(() => read(configWith(fields))).toThrow(new Error(message))
})

test('a granted model is answered by the provider of its route, if that has a credential', () => {
  const routes = [{ model: 'fast', providerId: 'corp', targetModel: 'big-1' }]
  const fields = {
    'organization.allowedModels': ['fast', 'plain'],
    'organization.gatewayPolicy': { ...gateway, routes, credentialRefs: { corp: 'secret-1' } },
  }
  const config = configWith(fields)
  expect(resolveManagedModelRoute('mine', 'fast', config)).toEqual({ providerId: 'corp', modelId: 'big-1' })
  expect(resolveManagedModelRoute('mine', 'plain', config)).toEqual({ providerId: 'mine', modelId: 'plain' })
  expect(() => resolveManagedModelRoute('mine', 'other', config)).toThrow('Model "other" is denied by managed policy.')

  const withoutCredential = configWith({ ...fields, 'organization.gatewayPolicy': { ...gateway, routes } })
  expect(() => resolveManagedModelRoute('mine', 'fast', withoutCredential)).toThrow(
    'Managed gateway route for "fast" has no credential reference.',
  )
})

test('only imposed settings are refused, and a malformed policy can still be replaced', () => {
  const config = configWith({ 'organization.maxEffort': 'high' })
  expect(() => assertNotManaged('organization.maxEffort', config)).toThrow('organización')
  expect(() => assertNotManaged('git.authorName', config)).not.toThrow()

  const malformed = configWith({ 'organization.policyLayers': 'none' })
  expect(() => assertNotManaged('git.authorName', malformed)).toThrow('Managed policy layers must be an object.')
  expect(() => assertNotManaged('settingsSync', malformed)).not.toThrow()
})
