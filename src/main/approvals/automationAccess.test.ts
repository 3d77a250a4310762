/*
 * These tests pin down how a tool call is answered when an automation works in a session and no
 * person can be asked. `openRun` wires a real approval gate to the automation approver, and the
 * two need each other: the gate gets its answers from the approver, which takes its path scope
 * from the gate. The table calls the approver directly to check each ruling. The last test goes
 * through the gate instead, so that the audit records are covered too.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { allowedCommands, deniedCommands } from '@loomdesk/ipc/areas/permission'
import { expect, onTestFinished, test } from 'vitest'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { Confirmations } from '../confirmations/index.ts'
import type { GatedSession } from './approvalGate.ts'
import { type AutomationTicket, createAutomationApproval } from './automationAccess.ts'
import { openApprovals } from './openApprovals.ts'
import { describeCall } from './toolCalls.fixture.ts'

/** A session in which an automation with these tools works, as nobody watches. */
async function openRun(ticket: Partial<AutomationTicket> | null = {}) {
  const base = openTestBase()
  const project = join(base.root, 'project')
  mkdirSync(project)
  await base.config.set(deniedCommands, ['git push'])
  const marks = { automationRun: { scheduleId: 'sched_1', runId: 'crun_1' } }
  const session: GatedSession = { mode: 'ask', projectPath: project, workspaceRoot: project, marks }
  const { gate, ...approvals } = openApprovals({
    ...base,
    confirmations: new Confirmations(base),
    sessions: {
      getSession: () => session,
      // Any attempt to put the question to a person fails the test.
      setPendingApproval: () => expect.unreachable('Nobody is there to ask'),
      // `approve` is declared further down, which works because this callback runs only once a
      // call arrives, after `openRun` has set it.
      answerInstead: (_request, call) => call && approve(call),
    },
  })
  const approve = createAutomationApproval({
    // The default `{}` replaces only an omitted ticket, so `null` gets through and stands for a
    // session without an automation.
    resolveTicket: () => (ticket ? { scheduleId: 'sched_1', ...ticket } : undefined),
    buildScope: (sessionId) => gate.buildSessionScope(sessionId),
    readCommandRules: () => ({ allow: base.config.get(allowedCommands), deny: base.config.get(deniedCommands) }),
  })
  onTestFinished(async () => {
    approvals.dispose()
    await gate.dispose()
  })
  const describe = (toolName: string, input: unknown) => {
    return { sessionId: 's1', toolName, input, facts: describeCall(toolName, input, project) }
  }
  return { approve, describe, gate }
}

// Some rows break two rules at once and so fix the order of the checks. `git push` with an empty
// tool list must yield `denylist_rule`, not `undeclared_tool`, and `secrets_run` stays refused
// although the ticket lists it.
test.each([
  ['reads the project', 'read_files', { files: ['a.ts'] }, {}, 'allowed', ''],
  ['runs what no rule forbids', 'run_commands', { commands: ['npm test'] }, {}, 'allowed', ''],
  ['uses a listed tool of a server', 'mcp__files__read', {}, { tools: ['mcp__files__read'] }, 'allowed', ''],
  ['runs a forbidden command', 'run_commands', { commands: ['git push'] }, { tools: [] }, 'denylist_rule', 'forbids'],
  ['handles secrets', 'secrets_run', {}, { tools: ['secrets_run'] }, 'secrets_unattended', 'secrets'],
  ['uses another tool', 'editor', {}, { tools: ['read_files'] }, 'undeclared_tool', 'not among the tools'],
  ['ends plan mode', 'exit_plan_mode', {}, {}, 'person_required', 'yes'],
  ['reads elsewhere', 'read_files', { files: ['/etc/hosts'] }, {}, 'scope_outside', '/etc/hosts'],
  ['writes who knows where', 'editor', {}, {}, 'scope_outside', 'which files'],
  ['works on after its run', 'read_files', { files: ['a.ts'] }, null, 'no_ticket', 'No automation'],
])('an automation that %s is answered at once', async (_what, toolName, input, ticket, reason, detail) => {
  const { approve, describe } = await openRun(ticket)
  expect(approve(describe(toolName, input))).toEqual({
    decision: reason === 'allowed' ? 'allow' : 'deny',
    ruling: { reason, detail: expect.stringContaining(detail) },
  })
})

test('a single step that a tool wants confirmed is refused, and each decision stands on record once', async () => {
  const { describe, gate } = await openRun()
  const call = describe('editor', { path: 'a.ts' })
  expect(await gate.approve(call)).toEqual({ approved: true, approvedPaths: [] })
  // Were it the person's word, nothing would stop an agent that tries the same again and again.
  const reason = expect.stringContaining('needs the user')
  // Only the added flag differs from the call approved above, so the refusal can't come from the
  // path or the tool.
  expect(await gate.approve({ ...call, requireConfirmation: true })).toEqual({ approved: false, reason })
  await gate.audit.flush()
  const common = { actor: 'automation', toolName: 'editor', scope: 'automation:sched_1', category: 'write' }
  // `toMatchObject` ignores further fields but compares the length of an array, so a decision
  // recorded twice would fail here.
  expect(gate.audit.read()).toMatchObject([
    { ...common, decision: 'allow', reason: 'allowed', reasonCode: 'allowed' },
    { ...common, decision: 'deny', reason: 'person_required', reasonCode: 'person_required' },
  ])
})
