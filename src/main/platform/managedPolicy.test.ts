/*
 * Writes configurations that carry an organisation's policy and checks what `ConfigStore` and
 * `resolveManagedModelRoute` make of them. `configWith` puts the policy where settings sync would
 * store it, beside the person's own settings. The tests cover which source wins, what stays
 * changeable, how malformed policies fail, and which provider answers for a granted model.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Setting } from '@loomdesk/ipc'
import {
  allowedMcpServers,
  gatewayPolicy,
  identityGrants,
  maxEffort,
  pluginMaxVersions,
  pluginMinVersions,
  trustedPluginPublicKeys,
} from '@loomdesk/ipc/areas/organizationPolicy'
import { language, uiZoom } from '@loomdesk/ipc/areas/system'
import { beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { ConfigStore } from './configStore.ts'
import { resolveManagedModelRoute } from './managedModelRoute.ts'

let folder: string

beforeEach(() => {
  folder = useFolder()
})

/**
 * `fields` is the policy, and what remains of the second argument becomes the person's own
 * settings at the top level. Each call writes over the same file, so a test finishes with one
 * store before it makes the next.
 */
function configWith(fields: unknown, { managedPolicy = true, ...settings }: Record<string, unknown> = {}) {
  const file = join(folder, 'config.json')
  writeFileSync(file, JSON.stringify({ ...settings, settingsSync: { base: { managedPolicy, fields } } }))
  return new ConfigStore(file)
}

test('what the organisation imposes wins over what the person chose, and stays', async () => {
  // Both settings are named twice by the policy. For `language` the server layer outranks the user
  // layer, and the `en` directly among the fields does not count, because that setting is not the
  // organisation's own. For the effort it does count: the direct `high` is looked up before the
  // layers, so it beats the server's `low`.
  const layers = {
    server: { language: 'es', 'organization.maxEffort': 'low' },
    user: { language: 'en', 'ui.zoom': 1.5 },
  }
  const config = configWith(
    { 'organization.policyLayers': layers, 'organization.maxEffort': 'high', language: 'en' },
    { language: 'en', 'organization.maxEffort': 'none' },
  )
  expect(config.getImposed(language)).toEqual({ value: 'es', source: 'server' })
  expect(config.getImposed(maxEffort)).toEqual({ value: 'high', source: 'organization' })
  expect([config.get(language), config.get(maxEffort)]).toEqual(['es', 'high'])
  // A refused change must fail loudly, or the person would believe that it had been stored.
  await expect(config.set(language, 'en')).rejects.toThrow('organización')
  await expect(config.set(maxEffort, 'low')).rejects.toThrow('organización')

  // It says nothing about settings of one computer.
  expect(config.get(uiZoom)).toBe(1)
  // The user layer names a zoom of 1.5, but the setting does not travel, so the policy is not even
  // read for it and a change goes through.
  await config.set(uiZoom, 1.25)
  expect(config.get(uiZoom)).toBe(1.25)
})

test('without a managed policy nothing is imposed, and no model is granted', () => {
  // The fields are still there, but `managedPolicy` must be exactly true for them to count. With
  // no list of models, the route is refused rather than left open to any model.
  const config = configWith({ 'organization.maxEffort': 'high' }, { managedPolicy: false })
  expect(config.get(maxEffort)).toBeUndefined()
  expect(() => resolveManagedModelRoute('p', 'm', config)).toThrow('Managed model grants are unavailable.')
})

test('the texts of a policy are read trimmed', () => {
  // Keys are trimmed as well as values: ` acme` must match the plugin `acme`, or its version limit
  // would miss it.
  const config = configWith({
    'organization.allowedMCPServers': [' files '],
    'organization.pluginMaxVersions': { ' acme': '<2.0.0 ' },
  })
  expect(config.get(allowedMcpServers)).toEqual(['files'])
  expect(config.get(pluginMaxVersions)).toEqual({ acme: '<2.0.0' })
})

/**
 * Well-formed starting points, so that a case below built on them differs by one fault, such as a
 * route without its `targetModel`.
 */
const gateway = { credentialRefs: {}, discoveryEndpoints: [], routes: [], maxTokens: 0, maxCostUsd: 0 }
const grants = { tools: [], environments: [], modes: [], roles: [], groups: [] }

// A malformed policy that reads as no policy would lift the organisation's restriction.
test.each<[Setting, unknown, string]>([
  [maxEffort, null, 'Managed policy fields must be an object.'],
  [maxEffort, { 'organization.policyLayers': [] }, 'Managed policy layers must be an object.'],
  [maxEffort, { 'organization.policyLayers': { user: null } }, 'Managed policy layer "user" must be an object.'],
  [identityGrants, { 'organization.identityGrants': null }, 'Managed identity grants must be an object.'],
  [
    identityGrants,
    { 'organization.identityGrants': { ...grants, modes: [' '] } },
    'Managed identity grants field "modes" must be a string list.',
  ],
  [
    allowedMcpServers,
    { 'organization.allowedMCPServers': ['files', ''] },
    'Managed MCP policy field "organization.allowedMCPServers" must be a string list without blank entries.',
  ],
  [
    pluginMinVersions,
    { 'organization.pluginMinVersions': { acme: '' } },
    'Managed plugin policy field "organization.pluginMinVersions" must be a non-empty string map.',
  ],
  [
    trustedPluginPublicKeys,
    { 'organization.trustedPluginPublicKeys': 'key' },
    'Managed plugin policy field "organization.trustedPluginPublicKeys" must be a string list without blank entries.',
  ],
  [gatewayPolicy, { 'organization.gatewayPolicy': [] }, 'Managed gateway policy must be an object.'],
  [
    gatewayPolicy,
    { 'organization.gatewayPolicy': { ...gateway, routes: [{ model: 'fast', providerId: 'corp' }] } },
    'Managed gateway policy is incomplete.',
  ],
])('%o is refused in %j', (setting, fields, message) => {
  // Making the store does not throw. The error comes when the setting concerned is read.
  const config = configWith(fields, { language: 'es' })
  expect(() => config.get(setting)).toThrow(message)
  // The application must start, or nobody could get another policy.
  expect(config.get(language)).toBe('es')
})

test('a granted model is answered by the provider of its route, if that has a credential', () => {
  // `fast` has a route and goes to `corp` as `big-1`; `plain` is granted without one and keeps the
  // provider that was asked for; `other` is not granted and fails before the routes are looked at.
  const routes = [{ model: 'fast', providerId: 'corp', targetModel: 'big-1' }]
  const fields = {
    'organization.allowedModels': ['fast', 'plain'],
    'organization.gatewayPolicy': { ...gateway, routes, credentialRefs: { corp: 'secret-1' } },
  }
  const config = configWith(fields)
  expect(resolveManagedModelRoute('mine', 'fast', config)).toEqual({ providerId: 'corp', modelId: 'big-1' })
  expect(resolveManagedModelRoute('mine', 'plain', config)).toEqual({ providerId: 'mine', modelId: 'plain' })
  expect(() => resolveManagedModelRoute('mine', 'other', config)).toThrow('Model "other" is denied by managed policy.')

  // The same route with an empty `credentialRefs`. It must fail, since falling back to `mine`
  // would go round the organisation's gateway.
  const withoutCredential = configWith({ ...fields, 'organization.gatewayPolicy': { ...gateway, routes } })
  expect(() => resolveManagedModelRoute('mine', 'fast', withoutCredential)).toThrow(
    'Managed gateway route for "fast" has no credential reference.',
  )
})
