import { declareBuiltinTool } from '@loomdesk/engine-core/tools'
import { describeToolCall, isRecord, type ToolCallFacts, type ToolDeclaration } from '@loomdesk/engine-shared'

const isInspection = (input: unknown) => isRecord(input) && input.action === 'inspect'

/** Tools as other parts of the application, servers and plugins bring them. */
const declarations = new Map<string, ToolDeclaration>([
  [
    'loom_config',
    {
      owner: 'application',
      effects: (input) => (isInspection(input) ? ['read'] : ['write']),
      targets: () => [],
      asks: (input) => (isInspection(input) ? undefined : 'itself'),
      secretFields: ['value'],
    },
  ],
  ['exit_plan_mode', { owner: 'application', effects: [], asks: 'always' }],
  ['mcp__files__read', { owner: 'mcp:files', effects: ['read'] }],
])

/** What the engine tells of a call. Any other name belongs to a tool that says nothing. */
export function describeCall(toolName: string, input: unknown, cwd = '/project'): ToolCallFacts {
  return describeToolCall(declarations.get(toolName) ?? declareBuiltinTool(toolName, cwd), input)
}
