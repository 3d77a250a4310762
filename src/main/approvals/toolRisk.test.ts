/*
 * Runs a table of tool calls through `describeCall` and `explainApproval` and compares the whole
 * explanation each time. A row holds the tool name, its input, an optional shell command and three
 * of the five expected fields; the test body works out the other two.
 */
import { expect, test } from 'vitest'
import { describeCall } from './toolCalls.fixture.ts'
import { explainApproval } from './toolRisk.ts'

test.each([
  ['read_files', { files: ['a.ts'] }, undefined, 'filesystem', 'read', 'known_read_only'],
  ['editor', { path: 'a.ts' }, undefined, 'filesystem', 'write', 'filesystem_write'],
  ['loom_config', { action: 'inspect' }, undefined, 'other', 'read', 'known_read_only'],
  ['loom_config', { action: 'set' }, undefined, 'other', 'write', 'filesystem_write'],
  ['exit_plan_mode', {}, undefined, 'other', 'write', 'filesystem_write'],
  ['run_commands', {}, 'npm test', 'command', 'execute', 'shell_command'],
  [
    'run_commands',
    {},
    'curl "HTTP://localhost:3000/a" http://127.1 http://[::1]:80',
    'command',
    'execute',
    'shell_command',
  ],
  ['run_commands', {}, 'curl http://localhost https://example.com', 'network', 'network', 'network_command'],
  ['run_commands', {}, 'curl http://192.168.1.1', 'network', 'network', 'network_command'],
  ['run_commands', {}, 'curl http://localhost.example.com', 'network', 'network', 'network_command'],
  ['run_commands', {}, 'curl http://localhost@example.com', 'network', 'network', 'network_command'],
  ['mcp__files__read', {}, undefined, 'extension', 'external', 'unknown_tool'],
  ['whatever', {}, undefined, 'other', 'unknown', 'unknown_tool'],
])(
  '%s with %j and the command %j is shown as "%s" and recorded as "%s"',
  (toolName, input, command, category, riskCategory, reasonCode) => {
    const reason = reasonCode === 'unknown_tool' ? 'unknown_tool' : 'not_always_allowed'
    const facts = describeCall(toolName, command === undefined ? input : { commands: [command] })
    expect(explainApproval(toolName, facts)).toEqual({
      category,
      reason,
      scope: toolName,
      riskCategory,
      reasonCode,
    })
  },
)
