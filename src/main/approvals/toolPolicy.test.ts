/*
 * Checks the rules that decide about a tool call before any person or model is involved: by
 * session mode, by open folders, by the scope of paths and by tool name. The tables give a tool
 * name and its input, describeCall turns these into facts, and the policy functions judge only the
 * facts. A row thus covers both how a call is described and how it is judged.
 */
import { join } from 'node:path'
import { quickScope } from '@loomdesk/engine-core/access'
import { SESSION_MODES } from '@loomdesk/ipc'
import { afterAll, expect, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { describeCall } from './toolCalls.fixture.ts'
import {
  classifyToolPaths,
  isBlockedByPlan,
  isToolAutoApproved,
  staysInOpenFolders,
  toEngineToolName,
} from './toolPolicy.ts'

const project = useFolder(afterAll)

const notesPatch = '*** Begin Patch\n*** Add File: notes.md\n+a\n*** End Patch'
/**
 * The same patch with a deletion of code put before its end, so that one Markdown target no longer
 * makes the whole call harmless to a plan.
 */
const mixedPatch = notesPatch.replace('*** End', '*** Delete File: src/a.ts\n*** End')

// An editor call without a path is refused in a plan because its target cannot be told.
// 'exit_plan_mode' has no effects, so the plan does not block it, but it asks in all modes except
// yolo. The MCP tool declares that it only reads, yet that claim does not spare it.
test.each([
  ['read_files', { files: ['src/a.ts'] }, { plan: 'pass', ask: 'asked', auto: 'pass' }],
  ['ask_question', {}, { plan: 'pass', ask: 'asked', auto: 'pass' }],
  ['editor', { path: 'Notes.MD' }, { plan: 'pass', ask: 'asked', auto: 'pass' }],
  ['editor', { path: 'src/a.ts' }, { plan: 'refused', ask: 'asked', auto: 'pass' }],
  ['editor', {}, { plan: 'refused', ask: 'asked', auto: 'pass' }],
  ['apply_patch', notesPatch, { plan: 'pass', ask: 'asked', auto: 'pass' }],
  ['apply_patch', { input: mixedPatch }, { plan: 'refused', ask: 'asked', auto: 'pass' }],
  ['run_commands', { commands: ['ls'] }, { plan: 'refused', ask: 'asked', auto: 'asked' }],
  ['loom_config', { action: 'inspect' }, { plan: 'pass', ask: 'asked', auto: 'pass' }],
  ['loom_config', { action: 'set' }, { plan: 'refused', ask: 'asked', auto: 'pass' }],
  ['exit_plan_mode', {}, { plan: 'asked', ask: 'asked', auto: 'asked' }],
  ['mcp__files__read', undefined, { plan: 'refused', ask: 'asked', auto: 'asked' }],
])('%s with %j, by mode: %j', (toolName, input, outcomes) => {
  const facts = describeCall(toolName, input, project)
  const decided = SESSION_MODES.map((mode) => {
    // The refusal comes first, since isToolAutoApproved alone cannot tell a refused call from one
    // that asks.
    if (isBlockedByPlan(mode, facts)) return [mode, 'refused']
    return [mode, isToolAutoApproved(mode, facts) ? 'pass' : 'asked']
  })
  expect(Object.fromEntries(decided)).toEqual({ ...outcomes, yolo: 'pass' })
})

const memory = join(project, 'memory')

// The false rows include a path that climbs out through '..', a sibling folder that merely shares
// the prefix, and a patch that names the memory in its text but deletes a file elsewhere.
test.each([
  ['editor', { path: join(memory, 'role.md') }, true],
  ['read_files', { files: [{ path: join(memory, 'role.md') }] }, true],
  ['read_files', { paths: [join(memory, 'role.md'), '/etc/passwd'] }, false],
  ['editor', { path: `${memory}/../../a.ts` }, false],
  ['editor', { path: `${memory}-other/a.ts` }, false],
  ['editor', { path: 'role.md' }, false],
  ['editor', {}, false],
  ['apply_patch', `${memory}/role.md\n*** Begin Patch\n*** Delete File: /etc/hosts\n*** End Patch`, false],
  ['run_commands', { path: memory }, false],
])('%s with %j stays in the memory: %s', (toolName, input, isMemory) => {
  const facts = describeCall(toolName, input, project)
  expect(staysInOpenFolders(facts, [{ path: '/other' }, { path: memory, isWritable: true }])).toBe(isMemory)
  // Without isWritable the folder is open to reading only, so the editor row that passed above now
  // fails.
  expect(staysInOpenFolders(facts, [{ path: memory }])).toBe(isMemory && toolName === 'read_files')
})

// One path outside the project decides for the whole call, since the strictest decision wins.
test.each([
  ['read_files', { files: ['a.ts'] }, 'allow', 'allow'],
  ['read_files', { files: ['a.ts', '../b.ts'] }, 'ask', 'deny'],
  ['editor', {}, 'ask', 'ask'],
  ['run_commands', { commands: ['ls'] }, 'allow', 'allow'],
  ['ask_question', {}, 'unscoped', 'unscoped'],
])('%s with %j is judged by its paths: %s, or %s where the scope is strict', (toolName, input, ...verdicts) => {
  const facts = describeCall(toolName, input, project)
  const judged = ['normal', 'estricto'].map((name) => classifyToolPaths(facts, quickScope(name, project)))
  expect(judged.map(({ verdict }) => verdict)).toEqual(verdicts)
  for (const { verdict, decision, explanation } of judged) {
    // An editor call without a path asks but has no decision, hence nothing to explain.
    expect(explanation !== undefined).toBe(decision !== undefined && verdict !== 'allow')
  }
  // A missing scope is checked before the targets, so even unknown ones give 'unscoped' here.
  expect(classifyToolPaths(facts, undefined)).toEqual({ verdict: 'unscoped' })
})

// Only the application's own prefix is cut off before the lookup. Another server's Bash keeps its
// full name and is not taken for 'run_commands'.
test.each([
  ['Edit', 'editor'],
  ['mcp__loomdesk__Bash', 'run_commands'],
  ['mcp__loomdesk__plan_create', 'plan_create'],
  ['mcp__other__Bash', 'mcp__other__Bash'],
  ['ToolSearch', 'ToolSearch'],
])('the rules know %s as %s', (name, engineName) => {
  expect(toEngineToolName(name)).toBe(engineName)
})
