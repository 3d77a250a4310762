import { expect, test } from 'vitest'
import {
  findToolCatalogEntry,
  getCoreBuiltinToolCatalog,
  getToolIndexMetadata,
  scoreToolDiscovery,
  validateToolIndexDescriptors,
  type ExternalToolContribution,
  type ToolCatalogContext,
} from './toolCatalog.ts'
import { validateBuiltinToolFactoryRegistrations, type ToolIndexDescriptor } from './toolFamilies.ts'
import { resolveToolRoutingConfig } from './toolPresets.ts'

const family: ToolIndexDescriptor = {
  id: 'desktop',
  description: 'Drives other applications.',
  category: 'desktop',
  permissions: ['desktop.read'],
  headlessToolNames: ['desktop_click'],
  aliases: ['Mouse'],
  keywords: ['computer', 'use'],
}

test.each<[string, ToolCatalogContext, object]>([
  ['usually', {}, { headlessToolNames: ['editor'], aliases: ['apply_patch'], defaultEnabled: true }],
  ['for GPT models', { modelId: 'gpt-6' }, { headlessToolNames: ['apply_patch'], aliases: ['editor'] }],
  ['with both', { modelId: 'gpt-6', enableEditor: true }, { headlessToolNames: ['editor'] }],
  ['with none', { enableEditor: false }, { defaultEnabled: false }],
  ['switched off', { disabledToolIds: new Set(['editor']) }, { defaultEnabled: false }],
])('models edit with one tool, and it is found by the name of the other: %s', (_, context, entry) => {
  expect(findToolCatalogEntry(' APPLY_PATCH ', context)).toMatchObject({ id: 'editor', ...entry })
})

test('of two rules for one tool, the later one counts', () => {
  const match = { modes: ['act' as const] }
  const rules = [
    { match, disableTools: ['run_commands', 'glob'] },
    { match, enableTools: ['run_commands'] },
    { match: { providerIds: ['other'] }, disableTools: ['run_commands'] },
  ]
  expect(resolveToolRoutingConfig('openai', 'gpt-6', 'act', rules)).toStrictEqual({ enableBash: true })
  expect(resolveToolRoutingConfig('openai', 'gpt-6', 'plan', rules)).toStrictEqual({})
})

const contribution: ExternalToolContribution = {
  name: 'issues',
  source: 'mcp',
  identity: 'mcp:tracker',
  category: 'integration',
  permissions: ['network.read'],
  ready: false,
  enabled: true,
}

test.each<[Partial<ExternalToolContribution>, string | undefined]>([
  [{}, 'unavailable'],
  [{ ready: true }, 'available'],
  [{ name: 'other' }, undefined],
  [{ source: 'plugin' }, undefined],
  [{ enabled: false }, undefined],
  [{ revoked: true }, undefined],
  [{ inScope: false }, undefined],
])('an external tool with %j is %s', (change, availability) => {
  const metadata = getToolIndexMetadata('issues', 'mcp', {}, { ...contribution, ...change })
  expect(metadata?.availability).toBe(availability)
})

test('a built-in tool is listed as unavailable when it is switched off', () => {
  const context = { enableBash: false }
  expect(getToolIndexMetadata('run_commands', 'core', context)).toMatchObject({
    availability: 'unavailable',
    identity: 'run_commands',
  })
  expect(getToolIndexMetadata('run_commands', 'runtime', context)?.availability).toBe('available')
  expect(getToolIndexMetadata('unknown', 'core')).toBeUndefined()
})

test.each([
  ['', 0],
  ['mouse', 0],
  ['desk', 1],
  ['top', 2],
  ['click', 2],
  ['computer use', 3],
  ['other applications', 4],
  ['computer_use', undefined],
  ['weather', undefined],
])('a search for "%s" ranks the desktop tools %s', (query, rank) => {
  expect(scoreToolDiscovery(family, query)).toBe(rank)
})

test('no two families share a name', () => {
  expect(getCoreBuiltinToolCatalog().length).toBeGreaterThan(0)
  const validate = (change: Partial<ToolIndexDescriptor>) => () =>
    validateToolIndexDescriptors([family, { ...family, headlessToolNames: [], aliases: [], ...change }])
  expect(validate({})).toThrow('Duplicate tool index descriptor "desktop".')
  expect(validate({ id: 'm', aliases: ['MOUSE '] })).toThrow(
    'Tool index alias "MOUSE" collides with alias from descriptor "desktop".',
  )
  expect(validate({ id: 'm', aliases: ['m', 'm'] })).not.toThrow()

  const registration = { descriptor: family, create: () => [] }
  const other = { ...registration, descriptor: { ...family, id: 'other' } }
  expect(() => validateBuiltinToolFactoryRegistrations([registration, other])).toThrow(
    'Built-in tool "desktop_click" belongs to more than one descriptor.',
  )
})
