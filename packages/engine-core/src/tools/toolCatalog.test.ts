import { expect, test } from 'vitest'
import { getCoreBuiltinToolCatalog, validateToolIndexDescriptors } from './toolCatalog.ts'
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
  expect(resolveToolRoutingConfig('openai', 'gpt-6', 'act', rules)).toStrictEqual({ enableBash: true })
  expect(resolveToolRoutingConfig('openai', 'gpt-6', 'plan', rules)).toStrictEqual({})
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
