/*
 * Pins down how tools are switched on, found and described. Routing rules are checked for their
 * order, the catalog for its names and defaults, tools from outside for who let them in, and the
 * validators for the names that they refuse.
 */
import { expect, test } from 'vitest'
import {
  type ExternalToolContribution,
  findToolCatalogEntry,
  getCoreBuiltinToolCatalog,
  getToolIndexMetadata,
  validateToolIndexDescriptors,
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
}

test('of two rules for one tool, the later one counts', () => {
  const match = { modes: ['act' as const] }
  const rules = [
    { match, disableTools: ['run_commands', 'glob'] },
    { match, enableTools: ['run_commands'] },
    { match: { providerIds: ['other'] }, disableTools: ['run_commands'] },
  ]
  // The second rule turns run_commands on again, and the third is for another provider. Disabling
  // glob leaves no flag of its own in the result.
  expect(resolveToolRoutingConfig('openai', 'gpt-6', 'act', rules)).toStrictEqual({ enableBash: true })
  // In "plan" none of the rules match, so not even a false flag may appear.
  expect(resolveToolRoutingConfig('openai', 'gpt-6', 'plan', rules)).toStrictEqual({})
})

/**
 * Let in but not ready. Each case below changes a single field of it.
 */
const mcpTool: ExternalToolContribution = {
  name: 'deploy',
  source: 'mcp',
  identity: 'mcp:shop',
  category: 'integration',
  permissions: ['network.read'],
  ready: false,
  enabled: true,
}

const isOn = (id: string, context = {}) => findToolCatalogEntry(id, context)?.defaultEnabled

test('a tool is found by any of its names, with what a session of that kind gets', () => {
  const patching = { modelId: 'gpt-6' }
  // Spaces and letter case do not count. Without a model, the editing tool is called "editor" and
  // apply_patch is its alias; the model below swaps the two.
  expect(findToolCatalogEntry(' APPLY_PATCH ')).toMatchObject({ id: 'editor', headlessToolNames: ['editor'] })
  expect(findToolCatalogEntry('editor', patching)).toMatchObject({ headlessToolNames: ['apply_patch'] })
  expect(findToolCatalogEntry('gone')).toBeUndefined()

  expect([isOn('submit_and_exit'), isOn('submit_and_exit', { mode: 'yolo' })]).toEqual([false, true])
  // A flag in the context is laid over the preset last, so false wins there.
  expect([isOn('editor', patching), isOn('workspace_lsp', { enableLsp: false })]).toEqual([true, false])
  const disabledToolIds = new Set(['search'])
  // The identity is the id of the family, "search", not the name that was asked for.
  expect(getToolIndexMetadata('glob', 'core')).toMatchObject({ availability: 'available', identity: 'search' })
  expect(getToolIndexMetadata('glob', 'runtime', { disabledToolIds })).toMatchObject({ availability: 'unavailable' })
})

test.each([
  [{}, 'unavailable'],
  [{ ready: true }, 'available'],
  [{ revoked: true }, undefined],
  [{ enabled: false }, undefined],
  [{ inScope: false }, undefined],
  [{ name: 'other' }, undefined],
])('of tools from outside, only those are described that a person has let in: %j', (change, expected) => {
  const metadata = getToolIndexMetadata('deploy', 'mcp', {}, { ...mcpTool, ...change })
  // A tool that is not let in has no metadata at all, while one that is merely not ready is
  // described as unavailable.
  expect(metadata?.availability).toBe(expected)
})

test('no two families share a name', () => {
  expect(getCoreBuiltinToolCatalog().length).toBeGreaterThan(0)
  // The second family starts without tool names and aliases, so only the change under test can
  // collide.
  const validate = (change: Partial<ToolIndexDescriptor>) => () =>
    validateToolIndexDescriptors([family, { ...family, headlessToolNames: [], aliases: [], ...change }])
  expect(validate({})).toThrow('Duplicate tool index descriptor "desktop".')
  // The message shows the alias trimmed but in its own letter case, though the comparison ignores
  // case.
  expect(validate({ id: 'm', aliases: ['MOUSE '] })).toThrow(
    'Tool index alias "MOUSE" collides with alias from descriptor "desktop".',
  )
  // A family may repeat its own names: a collision takes two different owners.
  expect(validate({ id: 'm', aliases: ['m', 'm'] })).not.toThrow()

  const registration = { descriptor: family, create: () => [] }
  // Only the id differs, so both registrations still claim desktop_click.
  const other = { ...registration, descriptor: { ...family, id: 'other' } }
  expect(() => validateBuiltinToolFactoryRegistrations([registration, other])).toThrow(
    'Built-in tool "desktop_click" belongs to more than one descriptor.',
  )
})
