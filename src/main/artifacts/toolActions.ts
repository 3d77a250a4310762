import {
  type AgentTool,
  type AgentToolContext,
  createTool,
  isRecord,
  type ToolDeclaration,
  withoutNulls,
} from '@loomdesk/engine-shared'
import type { z } from 'zod'
import { type ApprovalGate, confirmStep } from '../approvals/index.ts'

interface ActionInput {
  action: string
}

interface ActionsTool<Input extends ActionInput> {
  name: string
  description: string
  /** The input as one flat object: some model providers refuse a union there. */
  inputSchema: z.ZodType<Input>
  /** The actions that only read. All others change something. */
  reading: readonly Input['action'][]
  /** Fields in which null says something. */
  nullable?: readonly (keyof Input & string)[]
  targets?: ToolDeclaration['targets']
  actions: { [Action in Input['action']]: (input: Input, call: ActionCall) => unknown }
}

interface ActionCall {
  context: AgentToolContext
  /** Fails unless the person agrees to what is shown. */
  confirm(shown: object, refusal: string): Promise<void>
}

/** Builds a tool that does many things with one kind of object. It asks for itself before it deletes one. */
export function createActionsTool<Input extends ActionInput>(
  { actions, inputSchema, nullable = [], reading, targets = () => [], ...tool }: ActionsTool<Input>,
  approvals: Pick<ApprovalGate, 'approve'>,
): AgentTool {
  const declaration: ToolDeclaration = {
    owner: 'application',
    effects: (input) => (reading.some((action) => action === actionOf(input)) ? ['read'] : ['read', 'write']),
    targets,
    asks: (input) => (actionOf(input) === 'delete' ? 'itself' : undefined),
    waitsForPerson: true,
  }
  return createTool({
    ...tool,
    inputSchema,
    mendInput(input) {
      const mended = withoutNulls(input)
      if (!isRecord(input) || !isRecord(mended)) return mended
      // Many models fill in all fields. An empty text must not wipe the one that is there.
      const given = Object.entries(mended).filter(([, value]) => value !== '')
      const kept = nullable.filter((field) => input[field] === null).map((field) => [field, null])
      return Object.fromEntries([...given, ...kept])
    },
    declaration,
    maxRetries: 0,
    async execute(input, context) {
      return actions[input.action as Input['action']](input, {
        context,
        confirm: (shown, refusal) =>
          confirmStep(approvals, context, { toolName: tool.name, declaration, input: shown, refusal, canRepeat: true }),
      })
    },
  })
}

function actionOf(input: unknown): unknown {
  return isRecord(input) ? input.action : undefined
}

/** Answers a field that the action cannot do without. */
export function requireField<Input extends ActionInput, Field extends keyof Input & string>(
  input: Input,
  field: Field,
): Exclude<Input[Field], undefined> {
  const value = input[field]
  if (value === undefined) throw new Error(`action "${input.action}" requires ${field}.`)
  return value as Exclude<Input[Field], undefined>
}
