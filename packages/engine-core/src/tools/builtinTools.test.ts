/*
 * Pins down which built-in tools a session is given, in what order, and with which time limits.
 * The cases go through `buildList`, which fills in a plain Anthropic session and stub executors,
 * and compare the resulting names with lists that build on one another. Later tests look past the
 * names: at the limits, at the text that ends a yolo run, and at the `skills` tool, whose
 * description has to follow a list that changes after the tool was built.
 */
import type { AgentTool } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { createBuiltinToolsList, type BuiltinToolsListRequest, isSkillsToolEnabledForSession } from './builtinTools.ts'
import type { ToolExecutors } from './toolExecutors.ts'

/**
 * These stubs matter by being there: a tool that depends on the host appears once its executor is
 * given, as the case with empty `executorOverrides` shows from the other side.
 */
const answer = async () => 'answer'
const hostExecutors: ToolExecutors = {
  searchHistory: answer,
  lsp: answer,
  notebook: answer,
  askQuestion: answer,
  askQuestions: answer,
}

/**
 * The request is spread last, so a case can replace any default, even the host's executors with
 * `{}`.
 */
function buildList(request: Partial<BuiltinToolsListRequest> = {}): AgentTool[] {
  return createBuiltinToolsList({
    cwd: import.meta.dirname,
    providerId: 'anthropic',
    modelId: 'claude-opus',
    executorOverrides: hostExecutors,
    ...request,
  })
}

const namesOf = (tools: readonly AgentTool[]) => tools.map((tool) => tool.name)

/**
 * `toStrictEqual` compares arrays by position, so these lists fix the order of the tools as well
 * as their presence.
 */
const usual = ['read_files', 'search_codebase', 'glob', 'search_history', 'workspace_lsp', 'editor']
const working = [...usual, 'workspace_notebook', 'run_commands', 'fetch_web_content']
const asking = [...working, 'ask_question', 'ask_questions']
/**
 * The patch tool takes the editor's place in the list, so swapping the name where it stands keeps
 * the expected order.
 */
const patching = (names: readonly string[]) => names.map((name) => (name === 'editor' ? 'apply_patch' : name))
const patchRules = [{ match: {}, disableTools: ['editor'], enableTools: ['apply_patch'] }]

test.each<[string, Partial<BuiltinToolsListRequest>, readonly string[]]>([
  ['plan mode', { mode: 'plan' }, asking],
  ['act mode', { mode: 'act' }, asking],
  ['any other mode', { mode: 'ask' }, asking],
  ['yolo mode', { mode: 'yolo' }, [...working, 'submit_and_exit']],
  ['a model that edits with patches, in plan mode', { mode: 'plan', modelId: 'openai/GPT-6' }, patching(asking)],
  ['a session that edits with patches', { toolRoutingRules: patchRules }, patching(asking)],
  ['the same in yolo mode', { mode: 'yolo', toolRoutingRules: patchRules }, patching([...working, 'submit_and_exit'])],
  ['a session without routing', { modelId: 'gpt-6', toolRoutingRules: [] }, asking],
  ['policies', { toolPolicies: { '*': { enabled: false }, glob: { autoApprove: false } } }, ['glob']],
  [
    'a host that brings nothing along',
    { executorOverrides: {} },
    ['read_files', 'search_codebase', 'glob', 'editor', 'run_commands', 'fetch_web_content'],
  ],
])('an agent gets its tools for %s', (_, request, names) => {
  expect(namesOf(buildList(request))).toStrictEqual(names)
})

test.each([
  [1_000, [11_000, 2_000, 1_000, 30_000]],
  [0, [610_000, 60_000, 10_000, 30_000]],
])('a limit of %s ms holds for commands, searches and reading, and commands have time to end', (limit, limits) => {
  // Commands get ten seconds on top of the limit (1,000 gives 11,000) and searches get twice the
  // limit (1,000 gives 2,000). Zero counts as no limit, so the defaults show: 610,000, 60,000 and
  // 10,000. The editor stays at 30,000 in both rows, because the request's limit is not passed on
  // to it.
  const tools = buildList({ toolTimeoutMs: limit })
  const names = ['run_commands', 'search_codebase', 'read_files', 'editor']
  expect(names.map((name) => tools.find((tool) => tool.name === name)?.timeoutMs)).toStrictEqual(limits)
})

test('the agent closes its work with its own words', async () => {
  const submit = buildList({ mode: 'yolo' }).find((tool) => tool.lifecycle?.completesRun)
  const context = { sessionId: 's', agentId: 'a', iteration: 1 }
  await expect(submit?.execute({ summary: 'Fixed.', verified: true }, context)).resolves.toBe(
    'Fixed.\n\n\u2705 verified: true',
  )
})

test('agents take up skills where somebody hands them over, unless a rule or a policy is against it', async () => {
  const request = { cwd: '/', providerId: 'any', modelId: 'large' }
  const rule = { match: {}, disableTools: ['skills'] }
  expect(isSkillsToolEnabledForSession(request)).toBe(true)
  expect(isSkillsToolEnabledForSession({ ...request, toolRoutingRules: [rule] })).toBe(false)
  expect(isSkillsToolEnabledForSession({ ...request, toolPolicies: { skills: { enabled: false } } })).toBe(false)

  const configuredSkills = [{ name: 'pdf' }, { name: 'old', disabled: true }]
  const skillsExecutor = Object.assign(async (name: string) => `Read ${name}.`, { configuredSkills })
  const find = (executor?: typeof skillsExecutor) =>
    createBuiltinToolsList({ ...request, skillsExecutor: executor }).find(({ name }) => name === 'skills')
  expect(find()).toBeUndefined()
  const tool = find(skillsExecutor)
  expect(tool?.description).toMatch(/ Available skills: pdf\.$/)
  // The same tool object is asked again after the push, so its description must be worked out when
  // read, not when built. The disabled skill `old` stays out both times.
  configuredSkills.push({ name: 'new' })
  expect(tool?.description).toMatch(/ Available skills: pdf, new\.$/)
  // With thousands of skills the description must stop listing names and count the rest; four
  // digits mean that at least 1,000 are left out.
  for (let count = 0; count < 3000; count++) configuredSkills.push({ name: `cloned-${count}` })
  expect(tool?.description).toMatch(/, cloned-\d+, and \d{4} more\.$/)
  expect(tool?.description.length).toBeLessThan(25_000)
})
