/*
 * Declares the secret tools of a chat as one family, with the zod schemas that check what an agent
 * passes and the code that carries each call out. A call that runs a command or changes the vault
 * looks up the secret, asks for approval with labels instead of values, and then works on the id
 * it found. With asks: 'itself' the question is left to execute, since the secret's name is known
 * only after the lookup. Grouping asks with the facts of writing, which lacks that mark.
 */
import {
  COMMAND_TIMEOUT_MS,
  createDefaultExecutors,
  executeShellCommands,
  findFolderTarget,
  type SessionToolFamily,
} from '@loomdesk/engine-core'
import {
  type AgentToolContext,
  createTool,
  describeToolCall,
  findRootSession,
  formatError,
  maskWholeSecrets,
  type ToolDeclaration,
  withoutNulls,
} from '@loomdesk/engine-shared'
import { z } from 'zod'
import { describeSecret, generateSecret } from '../../shared/secrets/passwordGenerator.ts'
import type { BrowserManager } from '../browser/index.ts'
import type { World } from '../service/index.ts'
import type { AgentSecrets, StoreRequest } from './agentSecrets.ts'
import { findAgentPlace } from './findAgentPlace.ts'
import { SecretFiles } from './secretFiles.ts'
import { requireOrigin } from './vaultEntries.ts'

interface Needs extends Pick<World, 'approvals' | 'artifactStore' | 'sessions'> {
  agentSecrets: AgentSecrets
  /** Those of the built-in browser, where there is one. */
  pages?: Pick<BrowserManager, 'currentHttpsOrigin'> | undefined
}

/**
 * trim comes before min, so a text of blanks is refused, and names go on without blanks at either
 * end.
 */
const Text = z.string().trim().min(1)
const environment = Text.optional().describe('The environment that you work on, such as "prod".')

/**
 * command must hold something other than blanks but is not trimmed. as has a default, so execute
 * finds env or file there. The pattern of env allows letters, digits and _, with no digit first,
 * which also makes it fit as the name of a file.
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
 * Fields shared by GenerateInput and SaveInput. environments says where the secret may be used,
 * environment where the agent works now.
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
 * Each minimum is checked alone. Whether their sum fits the length is left to generateSecret,
 * which refuses 9 digits in 8 characters.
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
 * value is not trimmed as Text is: blanks and line feeds at its ends belong to the secret.
 */
const SaveInput = z.object({ ...newSecret, value: z.string().min(1).max(65_536) })
/**
 * The group may be missing or null; execute treats both as null, which takes the secret out of its
 * group.
 */
const GroupInput = z.object({ secret: Text, group: z.string().max(200).nullish().describe('Without it, none.') })
const WebsiteInput = z.object({
  secret: Text,
  origin: Text.describe('An address, or "*" for any website.'),
  environment,
})

/**
 * The list of targets is empty, as these calls write to the vault and not to a folder.
 */
const writing: ToolDeclaration = { owner: 'application', effects: ['write'], targets: () => [] }

/** They ask once they know which secret the call is about. */
const asking: ToolDeclaration = { ...writing, asks: 'itself', secretFields: ['value'], waitsForPerson: true }

/** With these, an agent works with the person's secrets and never sees one. */
export function createSecretTools(
  { agentSecrets, approvals, artifactStore, sessions, pages }: Needs,
  chatId: string,
): SessionToolFamily {
  // A copy found for this session goes first; otherwise the folder of its root session counts, so
  // a session below a chat works in the chat's folder.
  const findFolder = (sessionId: string) =>
    approvals.findCopy(sessionId) ?? sessions.resolveFolder(findRootSession(sessionId))
  const placeOf = ({ sessionId }: AgentToolContext, { environment }: { environment?: string | undefined }) =>
    findAgentPlace(sessions, sessionId, environment)
  /** Shows the person what the call is about, with the names of the vault. */
  const approve = async (toolName: string, declaration: ToolDeclaration, input: object, context: AgentToolContext) => {
    const { sessionId, signal } = context
    const facts = describeToolCall(declaration, input)
    const answer = await approvals.approve({ sessionId, toolName, input, facts, signal })
    if (!answer.approved) throw new Error(answer.reason || 'The user has refused this.')
  }
  const findWebsite = async ({ origin: address, useCurrentPage }: Website, sessionId: string) => {
    // Cut to its origin first, so that an address with a path can equal the site of the tab.
    const origin = address === undefined ? undefined : toOrigin(address)
    if (!useCurrentPage) return origin
    const shown = await readCurrentPage(pages, sessionId)
    if (origin !== undefined && origin !== shown) {
      throw new Error('origin and useCurrentPage point to different websites.')
    }
    return shown
  }
  const store = async (
    toolName: 'secrets_generate' | 'secrets_save',
    request: StoreRequest & Website,
    context: AgentToolContext,
  ) => {
    const origin = await findWebsite(request, context.sessionId)
    // Finds which secret the request means. target.id is undefined for a new one, and passing it
    // to store later keeps to the choice the person saw.
    const target = agentSecrets.peekTarget({ ...request, origin })
    const composition = describeSecret(request.value)
    const website = target.origin ?? origin
    // What the card shows; the value itself stays out. isKnown is true for secrets_save, whose
    // value the agent has passed itself.
    const shown = {
      secret: label(target),
      replaces: target.id !== undefined,
      characters: composition.length,
      isKnown: toolName === 'secrets_save',
      ...(website && { website }),
      inAllProjects: !target.projectScoped,
    }
    await approve(toolName, asking, shown, context)
    // The one that was shown, whatever has got its name since.
    const stored = await agentSecrets.store({ ...request, id: target.id, origin })
    return { ...stored, ...composition }
  }

  // Made for one session, because the folder may differ: the tool is declared with the chat, while
  // the approval uses the session that calls.
  const declareRunning = (sessionId: string): ToolDeclaration => ({
    owner: 'application',
    effects: ['run'],
    // A function, so the folder is looked up when the targets are needed, not when the tools are
    // made.
    targets: () => findFolderTarget(findFolder(sessionId)),
    commands(input) {
      // Only command is picked, so this reads the agent's input and the shown one alike, though
      // their secrets have different fields. Input without a usable command gives an empty list
      // instead of an error.
      const { data } = RunInput.pick({ command: true }).safeParse(withoutNulls(input))
      return data ? [{ command: data.command }] : []
    },
    asks: 'itself',
    waitsForPerson: true,
  })
  return {
    identity: 'secrets',
    category: 'workspace',
    tools: [
      createTool({
        name: 'secrets_list',
        description:
          "List the credentials of the user's vault that you may use, such as passwords, keys and tokens, by name. Nobody shows you their values: use secrets_run for commands that need one.",
        inputSchema: z.object({ environment }),
        declaration: { owner: 'application', effects: ['read'], targets: () => [], parallel: true },
        execute: async (input, context) => agentSecrets.list(placeOf(context, input)),
      }),
      createTool({
        name: 'secrets_run',
        description:
          "Run a command that needs credentials of the user's vault, such as a password, an API key or an SSH key. It finds each in a variable or a file, and you see its output without them. Name the variable in the command, never a value.",
        inputSchema: RunInput,
        declaration: declareRunning(chatId),
        async execute(input, context) {
          const place = placeOf(context, input)
          // Whatever findForRun refuses fails here, before the person is asked. The answer has to
          // follow the order of the input, since found[index] joins the two.
          const found = agentSecrets.findForRun(
            input.secrets.map(({ secret }) => secret),
            place,
          )
          const handed = input.secrets.map(({ env, as }, index) => {
            const entry = found[index]!
            if (as === 'env' && entry.value.includes('\0')) {
              throw new Error(`Secret "${entry.name}" holds a null byte, which no variable can: take it "as" a "file".`)
            }
            return { secret: label(entry), variable: env ?? nameVariable(entry.name), isFile: as === 'file' }
          })
          // Two equal names would leave only one value in env, and two files would collide in the
          // folder.
          requireOwnVariables(handed.map(({ variable }) => variable))
          const shown = { command: input.command, secrets: handed }
          // Asks for the session that calls, which can be another than chatId.
          await approve('secrets_run', declareRunning(context.sessionId), shown, context)

          // Meanwhile the person may have locked the vault, or changed what agents may use.
          const used = agentSecrets.findForRun(
            found.map(({ id }) => id),
            place,
          )
          // Follows the second lookup, so it counts what is really handed over, and precedes the
          // run, so a failing command counts too.
          await agentSecrets.recordRun(used, place)
          const cwd = findFolder(context.sessionId)
          const { bash: shell } = createDefaultExecutors({
            scope: () => approvals.buildSessionScope(context.sessionId),
            artifactStore,
          })
          if (!shell) throw new Error('This machine has no shell that runs commands.')
          const values = used.map(({ value }) => value)
          // Makes no folder until the first write, so remove() has nothing to do when every secret
          // goes into a variable.
          const files = new SecretFiles()
          try {
            const env = Object.fromEntries(
              handed.map(({ variable, isFile }, index) => {
                const value = values[index]!
                return [variable, isFile ? files.write(variable, value) : value]
              }),
            )
            const [result] = await executeShellCommands([input.command], {
              executor: (command, folder, ownContext) => shell(command, folder, ownContext, { env, secrets: values }),
              cwd,
              context,
              timeoutMs: COMMAND_TIMEOUT_MS,
            })
            const { error } = result!
            // Only the error is masked here; the output is up to the shell, which gets the values
            // as secrets.
            return error === undefined ? result : { ...result, error: maskWholeSecrets(error, values, '[secret]') }
          } finally {
            // Runs after success and failure alike, even when a write above has failed halfway, so
            // the files go with their command.
            files.remove()
          }
        },
      }),
      createTool({
        name: 'secrets_generate',
        description:
          'Make a new password, key or token in the vault of the user, or replace one with `regenerate`. You do not see it. The value before it is kept for the user.',
        inputSchema: GenerateInput,
        declaration: asking,
        maxRetries: 0,
        async execute(input, context) {
          const { policy, ...request } = input
          const value = generateSecret(policy)
          // The place is spread over the input, so project and session come from the context. The
          // generated value stands last.
          const stored = await store('secrets_generate', { ...request, ...placeOf(context, input), value }, context)
          const verb = stored.created ? 'Created' : 'Regenerated'
          const message = `${verb} secret "${stored.name}" (${stored.length} characters). The value is stored in the vault and is not shown; use browser_type_secret to fill it into a form.`
          return { ...stored, message: message + remarkOnWebsite(stored) }
        },
      }),
      createTool({
        name: 'secrets_save',
        description:
          'Keep a password, key or token that you know already in the vault of the user, or replace one with `regenerate`.',
        inputSchema: SaveInput,
        declaration: asking,
        maxRetries: 0,
        async execute(input, context) {
          const stored = await store('secrets_save', { ...input, ...placeOf(context, input) }, context)
          const verb = stored.created ? 'Saved' : 'Updated'
          const message = `${verb} secret "${stored.name}" (${stored.length} characters) in the vault.`
          return { ...stored, message: message + remarkOnWebsite(stored) }
        },
      }),
      createTool({
        name: 'secrets_group',
        description: 'Put a secret of the vault into a group, which is made when there is none of that name.',
        inputSchema: GroupInput,
        declaration: asking,
        maxRetries: 0,
        async execute({ secret, group: wanted = null }, context) {
          // Looked up without a place, unlike secrets_set_website, so the agent's environment
          // plays no part.
          const target = agentSecrets.peekAny(secret)
          // Sorting neither uses nor shows a secret, so the person's rules may allow it.
          await approve('secrets_group', writing, { secret: label(target), group: wanted }, context)
          const { id, name, group } = await agentSecrets.setGroup({ secret: target.id, group: wanted })
          const place = group ? `now in group "${group.name}"` : 'no longer in any group'
          return { id, name, group: group?.name ?? null, message: `Secret "${name}" is ${place}.` }
        },
      }),
      createTool({
        name: 'secrets_set_website',
        description: 'Say on which website a secret of the vault may be entered.',
        inputSchema: WebsiteInput,
        declaration: asking,
        maxRetries: 0,
        async execute(input, context) {
          const place = placeOf(context, input)
          // Comes first, so an address that cannot work fails before any lookup or question.
          const origin = toOrigin(input.origin)
          const target = agentSecrets.peekSecret(input.secret, place)
          // before is left out for a secret without a website, so the card shows a change only
          // where there is one.
          const shown = { secret: label(target), website: origin, ...(target.origin && { before: target.origin }) }
          await approve('secrets_set_website', asking, shown, context)
          const answer = await agentSecrets.setWebsite({ ...place, secret: target.id, origin })
          const before = answer.previousOrigin === null ? '' : ` (was ${answer.previousOrigin})`
          // Hides the outer pages, the browser's, within this execute.
          const pages = origin === '*' ? 'any website' : origin
          return { ...answer, message: `Secret "${answer.name}" now works on ${pages}${before}.` }
        },
      }),
    ],
  }
}

interface Website {
  origin?: string | undefined
  useCurrentPage?: boolean | undefined
}

async function readCurrentPage(pages: Needs['pages'], sessionId: string): Promise<string> {
  try {
    if (!pages) throw new Error('there is no browser here.')
    return await pages.currentHttpsOrigin(sessionId)
  } catch (error) {
    throw new Error(`useCurrentPage needs an active HTTPS browser tab: ${formatError(error)}`, { cause: error })
  }
}

/**
 * undefined means no website, while "*" is one and gets no remark.
 */
function remarkOnWebsite({ origin }: Website): string {
  return origin === undefined ? ' It has no website yet, so it cannot be typed into a page.' : ''
}

/** Agents give the whole address of a page. */
function toOrigin(address: string): string {
  // "*" stands for any website and is no address, so it passes before parsing.
  if (address === '*') return address
  const url = URL.parse(address)
  // URL.parse gives null for what it cannot read, such as a bare host name without its scheme.
  if (!url) throw new Error(`"${address}" is no address.`)
  requireOrigin(url.origin)
  return url.origin
}

/** Two secrets may share a name, and differ in where they are for. */
function label({ name, environments }: { name: string; environments: readonly string[] }): string {
  return [name, ...environments].join(' · ')
}

function requireOwnVariables(variables: readonly string[]): void {
  const shared = variables.find((variable, index) => variables.indexOf(variable) !== index)
  if (shared !== undefined) throw new Error(`Two secrets cannot share the variable ${shared}: name another with "env".`)
}

function nameVariable(name: string): string {
  // Runs of other characters shrink to one _, then one at each end is cut: "api-key (v2)" becomes
  // api_key_v2_ and in the end API_KEY_V2.
  const variable = name
    .normalize('NFKD')
    .replaceAll(/[^A-Za-z\d]+/g, '_')
    .replaceAll(/^_|_$/g, '')
    .toUpperCase()
  if (variable === '') throw new Error(`El secreto "${name}" no da un nombre de variable válido: indica "env".`)
  // A digit cannot start a variable, so "2fa" gives _2FA.
  return /^\d/.test(variable) ? `_${variable}` : variable
}
