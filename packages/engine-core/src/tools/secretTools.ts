/*
 * Describes and creates the tools through which an agent works with a person's vault. Schemas
 * check and tidy the input, the declarations say what a call does and that the tool asks by
 * itself, and the executors passed in do the work. A tool exists just where its executor does. The
 * name ties a tool to its declaration, so the two have to agree.
 */
import {
  type AgentTool,
  type AgentToolContext,
  createTool,
  type ToolDeclaration,
  withoutNulls,
} from '@loomdesk/engine-shared'
import { z } from 'zod'
import { findFolderTarget } from '../access/index.ts'
import type { DeclareTool, ToolConfiguration } from './toolConfiguration.ts'

/**
 * What does the work behind the tools for a vault. Once it knows which secret a call is about, it asks the person, unless the
 * call only lists. It never answers a secret.
 */
export interface SecretExecutors {
  /**
   * The inputs are what the schemas put out, not what the agent wrote: names come trimmed, and
   * `as` is filled in.
   */
  secretsList(input: z.output<typeof ListInput>, context: AgentToolContext): unknown
  secretsRun(input: z.output<typeof RunInput>, context: AgentToolContext): unknown
  secretsGenerate(input: z.output<typeof GenerateInput>, context: AgentToolContext): unknown
  secretsSave(input: z.output<typeof SaveInput>, context: AgentToolContext): unknown
  secretsGroup(input: z.output<typeof GroupInput>, context: AgentToolContext): unknown
  secretsSetWebsite(input: z.output<typeof WebsiteInput>, context: AgentToolContext): unknown
}

/**
 * Trimming comes before the length check, so " Key " becomes "Key" and a text of mere spaces is
 * refused.
 */
const Text = z.string().trim().min(1)
const environment = Text.optional().describe('The environment that you work on, such as "prod".')

const ListInput = z.object({ environment })
/**
 * The command has to hold something other than white space, but reaches the executor untrimmed. A
 * variable starts with a letter or an underscore: "KEY_2" passes, "2KEY" does not. At least one
 * secret is needed, since a command without any has no use for the vault.
 */
const RunInput = z.object({
  command: z.string().regex(/\S/, 'The command is empty.').describe("A command line for the platform's shell."),
  secrets: z
    .array(
      z.object({
        secret: Text.describe('The id or the name of a secret.'),
        env: z
          .string()
          .regex(/^[A-Za-z_]\w*$/, 'This is no name of a variable.')
          .optional()
          .describe('The variable that holds it. Without it, the name of the secret in capitals, as DEPLOY_KEY.'),
        as: z
          .enum(['env', 'file'])
          .default('env')
          .describe('With "file", the variable holds the path of a file instead.'),
      }),
    )
    .min(1),
  environment,
})

/**
 * Plain fields rather than a schema, so that generating and saving can both spread them into their
 * own objects. Each field is checked by itself; how `id` and `regenerate` go together is up to the
 * executor. The limit of 200 counts the trimmed name.
 */
const newSecret = {
  name: Text.max(200),
  id: Text.optional().describe('Of a secret that gets a new value.'),
  username: z.string().optional(),
  origin: Text.optional().describe('The website where it may be entered. "*" for any.'),
  useCurrentPage: z.boolean().optional().describe('True for the website that your browser tab shows.'),
  tags: z.array(Text).optional(),
  environments: z.array(Text).optional().describe('The only ones for which it may be used.'),
  regenerate: z.boolean().optional().describe('True to replace the value of a secret that is there.'),
  environment,
}
/**
 * Each minimum is checked alone. At 64 apiece, the four of a policy add up to 256, which is also
 * the greatest length it takes.
 */
const count = z.int().min(0).max(64).optional()
const GenerateInput = z.object({
  ...newSecret,
  policy: z
    .object({
      kind: z.enum(['password', 'hex', 'base64url']).optional(),
      length: z.int().min(8).max(256).optional(),
      minLower: count,
      minUpper: count,
      minDigits: count,
      minSymbols: count,
      symbols: z.string().optional().describe('Those that may be used. An empty text for none.'),
      avoidAmbiguous: z.boolean().optional(),
    })
    .optional()
    .describe('What the website demands.'),
})
/**
 * Unlike the names, the value is not trimmed, because spaces at its ends may belong to it.
 */
const SaveInput = z.object({ ...newSecret, value: z.string().min(1).max(65_536) })
/**
 * A null group and a missing one both pass, and both stand for no group.
 */
const GroupInput = z.object({ secret: Text, group: z.string().max(200).nullish().describe('Without it, none.') })
const WebsiteInput = z.object({
  secret: Text,
  origin: Text.describe('An address, or "*" for any website.'),
  environment,
})

/** These tools ask by themselves, once they know which secret the call is about. */
const asking: ToolDeclaration = {
  owner: 'application',
  effects: ['write'],
  targets: () => [],
  asks: 'itself',
  secretFields: ['value'],
  waitsForPerson: true,
}

/**
 * The keys are the names of the tools. With `satisfies` they stay literal, so a tool whose name
 * has no declaration here does not compile.
 */
export const secretDeclarations = {
  // The one declaration here without `asks` and `waitsForPerson`: listing gives names only, and
  // may run beside other calls.
  secrets_list: () => ({ owner: 'application', effects: ['read'], targets: () => [], parallel: true }),
  secrets_run: (cwd) => ({
    owner: 'application',
    effects: ['run'],
    // The command runs in the workspace, so that folder is the target. The other tools for the
    // vault name none.
    targets: () => findFolderTarget(cwd),
    commands(input) {
      // Only the command is picked, so people still hear it when the secrets of the call are
      // malformed. Nulls are dropped first, and an empty command gives an empty list.
      const { data } = RunInput.pick({ command: true }).safeParse(withoutNulls(input))
      return data ? [{ command: data.command }] : []
    },
    asks: 'itself',
    waitsForPerson: true,
  }),
  // The tools that change the vault share one declaration. Its secret field, `value`, occurs only
  // in the input of secrets_save.
  secrets_generate: () => asking,
  secrets_save: () => asking,
  secrets_group: () => asking,
  secrets_set_website: () => asking,
} satisfies Record<string, DeclareTool>

/** Creates the tools with which an agent uses the person's secrets without ever seeing one. */
export function createSecretTools(
  executors: Partial<SecretExecutors>,
  { cwd = process.cwd() }: ToolConfiguration,
): (AgentTool | undefined)[] {
  // Taken out of their object, these functions no longer get it as `this`. An implementation that
  // needs state has to bind them or keep it in a closure.
  const { secretsList, secretsRun, secretsGenerate, secretsSave, secretsGroup, secretsSetWebsite } = executors
  // The type parameter holds each executor to the output of its own schema. Without retries, a
  // failed call does not run a command or change the vault a second time.
  const create = <Schema extends z.ZodType>(tool: {
    name: keyof typeof secretDeclarations
    description: string
    inputSchema: Schema
    execute(input: z.output<Schema>, context: AgentToolContext): unknown
  }) => createTool({ ...tool, declaration: secretDeclarations[tool.name](cwd), maxRetries: 0 })
  // A missing executor leaves undefined in its place, so callers have to drop the gaps before they
  // use the list.
  return [
    secretsList &&
      create({
        name: 'secrets_list',
        description:
          "List the credentials of the user's vault that you may use, such as passwords, keys and tokens, by name. Nobody shows you their values: use secrets_run for commands that need one.",
        inputSchema: ListInput,
        execute: secretsList,
      }),
    secretsRun &&
      create({
        name: 'secrets_run',
        description:
          "Run a command that needs credentials of the user's vault, such as a password, an API key or an SSH key. It finds each in a variable or a file, and you see its output without them. Name the variable in the command, never a value.",
        inputSchema: RunInput,
        execute: secretsRun,
      }),
    secretsGenerate &&
      create({
        name: 'secrets_generate',
        description:
          'Make a new password, key or token in the vault of the user, or replace one with `regenerate`. You do not see it. The value before it is kept for the user.',
        inputSchema: GenerateInput,
        execute: secretsGenerate,
      }),
    secretsSave &&
      create({
        name: 'secrets_save',
        description:
          'Keep a password, key or token that you know already in the vault of the user, or replace one with `regenerate`.',
        inputSchema: SaveInput,
        execute: secretsSave,
      }),
    secretsGroup &&
      create({
        name: 'secrets_group',
        description: 'Put a secret of the vault into a group, which is made when there is none of that name.',
        inputSchema: GroupInput,
        execute: secretsGroup,
      }),
    secretsSetWebsite &&
      create({
        name: 'secrets_set_website',
        description: 'Say on which website a secret of the vault may be entered.',
        inputSchema: WebsiteInput,
        execute: secretsSetWebsite,
      }),
  ]
}
