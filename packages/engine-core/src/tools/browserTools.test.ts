/*
 * Builds browser tools from stub executors by way of the default tools, then looks them up by
 * name. The tests cover which tools exist, what effect a call is declared to have, and which login
 * forms reach their executor.
 */
import { type AgentToolContext, describeToolCall } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { createDefaultTools } from './toolFamilies.ts'

/**
 * The cast is enough here, as the stub executors read nothing from the context.
 */
const context = { sessionId: 'chat' } as AgentToolContext

function createTools(entries: string[], options = {}) {
  // `options` come first, so a test can switch the browser off but cannot replace the stubs.
  const tools = createDefaultTools({
    ...options,
    executors: {
      // `refCount` is extra: the expected answer further down is the outline alone.
      browserReadPage: async () => ({ yaml: '- role: button', refCount: 0 }),
      browserReadConsole: async () => ({ entries }),
      browserTabs: (action, tabId) => [action, tabId],
      browserLogin: () => 'submitted',
    },
  })
  return new Map(tools.map((tool) => [tool.name, tool]))
}

test('a browser gives agents the tools that it has the work for, until it is switched off', async () => {
  const tools = createTools([])
  expect([...tools.keys()]).toEqual(['browser_read_page', 'browser_read_console', 'browser_tabs', 'browser_login'])
  expect(createTools([], { enableBrowser: false }).size).toBe(0)
  // `null` would fail the schema, but this tool swaps any input for an empty object first.
  expect(await tools.get('browser_read_page')!.execute(null, context)).toBe('- role: button')
  expect(await tools.get('browser_read_console')!.execute({}, context)).toBe('The console is empty.')
  expect(await createTools(['a', 'b']).get('browser_read_console')!.execute({}, context)).toBe('a\nb')
  await expect(tools.get('browser_tabs')!.execute({ action: 'move' }, context)).rejects.toThrow('action')
})

// Reading the console counts as "network", unlike reading the page. A tabs call without input does
// too, since only a recognised "list" or "select" counts as reading.
test.each([
  ['browser_read_page', {}, 'read'],
  ['browser_tabs', { action: 'list' }, 'read'],
  ['browser_tabs', { action: 'close' }, 'network'],
  ['browser_tabs', undefined, 'network'],
  ['browser_read_console', {}, 'network'],
])('%s with %j counts as "%s"', (name, input, effect) => {
  const { declaration } = createTools([]).get(name)!
  expect(describeToolCall(declaration, input)).toMatchObject({ effects: [effect], targets: [] })
  expect(declaration?.repeatable).toBeUndefined()
})

// The third form breaks two rules at once, as it lacks `submitRef` and gives a password in the
// username step, and both must be named.
test.each([
  [{ usernameRef: 'a' }, ['passwordRef is required in standard mode']],
  [{ passwordRef: 'a', step: 'password' }, ['step and submitRef require interactive mode']],
  [
    { mode: 'interactive', step: 'username', usernameRef: 'a', passwordRef: 'b' },
    ['interactive mode requires step and submitRef', 'username step requires usernameRef and forbids passwordRef'],
  ],
  [{ mode: 'interactive', step: 'username', usernameRef: 'a', submitRef: 'b' }, []],
  [{ usernameRef: 'a', passwordRef: 'b' }, []],
])('a login with %j is told %j', async (form, issues) => {
  const login = createTools([]).get('browser_login')!
  // A rejection becomes text, so refused and accepted forms can be checked in the same way.
  const answer = await Promise.resolve(login.execute({ secretId: '1', ...form }, context)).catch(String)
  for (const issue of issues) expect(answer).toContain(issue)
  // For a form without issues the loop above checks nothing, so this line carries the test.
  expect(answer === 'submitted').toBe(issues.length === 0)
})
