/*
 * Carries out the secret tools that agents call. An executor that runs a command or changes the
 * vault looks up the secret first, shows the person its label through approve, and then acts on
 * the id it found, so a rename in between changes nothing. secretsGenerate and secretsSave share
 * store, whose answer adds the make-up of the value. secretsRun hands values to one shell command
 * through variables or SecretFiles, which it removes at the end.
 */
import { createDefaultExecutors } from '@loomdesk/engine-core/executors'
import { COMMAND_TIMEOUT_MS, executeShellCommands } from '@loomdesk/engine-core/shell'
import { declareBuiltinTool, type SecretExecutors } from '@loomdesk/engine-core/tools'
import { type AgentToolContext, describeToolCall, formatError, maskWholeSecrets } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import { describeSecret, generateSecret } from '../../shared/secrets/passwordGenerator.ts'
import type { BrowserManager } from '../browser/index.ts'
import type { World } from '../world/index.ts'
import { resolveAgentFolder } from '../sessions/index.ts'
import type { AgentSecrets, StoreRequest } from './agentSecrets.ts'
import { findAgentPlace } from './findAgentPlace.ts'
import { SecretFiles } from './secretFiles.ts'
import { requireOrigin } from './vaultEntries.ts'

interface Needs extends Pick<World, 'approvals' | 'artifactStore' | 'sessions'> {
  agentSecrets: AgentSecrets
  /** The pages of the built-in browser, where there is one. */
  pages?: Pick<BrowserManager, 'currentHttpsOrigin'> | undefined
}

/** Works with the person's secrets for agents, which never see one. */
export function createSecretExecutors({ agentSecrets, approvals, artifactStore, sessions, pages }: Needs) {
  const findFolder = (sessionId: string) => resolveAgentFolder({ approvals, sessions }, sessionId)
  const placeOf = ({ sessionId }: AgentToolContext, { environment }: { environment?: string | undefined }) =>
    findAgentPlace(sessions, sessionId, environment)
  /** Shows the person what the call is about, with the names of the vault. */
  const approve = async (toolName: string, input: object, { sessionId, signal }: AgentToolContext) => {
    const facts = describeToolCall(declareBuiltinTool(toolName, findFolder(sessionId)), input)
    // Sorting neither uses nor shows a secret, so the person's rules may allow it.
    if (toolName === 'secrets_group') delete facts.asks
    // Throws when the answer is no, so whatever a caller does after awaiting approve has been
    // approved.
    const answer = await approvals.approve({ sessionId, toolName, input, facts, signal })
    if (!answer.approved) throw new Error(answer.reason || 'The user has refused this.')
  }
  const findWebsite = async ({ origin: address, useCurrentPage }: Website, sessionId: string) => {
    const origin = address === undefined ? undefined : toOrigin(address)
    // Without useCurrentPage the address alone decides, and undefined means that none was given.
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
    // Looks up what the request would change, without changing it. An id means that an existing
    // secret gets the new value, which the card shows as replaces.
    const target = agentSecrets.peekTarget({ ...request, origin })
    const composition = describeSecret(request.value)
    const website = target.origin ?? origin
    const shown = {
      secret: label(target),
      replaces: target.id !== undefined,
      characters: composition.length,
      isKnown: toolName === 'secrets_save',
      ...(website && { website }),
      inAllProjects: !target.projectScoped,
    }
    await approve(toolName, shown, context)
    // The one that was shown, whatever has got its name since.
    const stored = await agentSecrets.store({ ...request, id: target.id, origin })
    return { ...stored, ...composition }
  }

  return {
    secretsList: (input, context) => agentSecrets.list(placeOf(context, input)),
    async secretsRun(input, context) {
      const place = placeOf(context, input)
      // Has to answer one entry for each name, in the order asked, as the steps below match them
      // to the inputs by index.
      const found = agentSecrets.findForRun(
        input.secrets.map(({ secret }) => secret),
        place,
      )
      const handed = input.secrets.map(({ env, as }, index) => {
        const entry = found[index]!
        // A variable ends at a null byte, while a file can hold one.
        if (as === 'env' && entry.value.includes('\0')) {
          throw new Error(`Secret "${entry.name}" holds a null byte, which no variable can: take it "as" a "file".`)
        }
        return { secret: label(entry), variable: env ?? nameVariable(entry.name), isFile: as === 'file' }
      })
      // The names also become file names in SecretFiles.write, which fails when a file is there
      // already.
      requireOwnVariables(handed.map(({ variable }) => variable))
      const shown = { command: input.command, secrets: handed }
      await approve('secrets_run', shown, context)

      // Meanwhile the person may have locked the vault, or changed what agents may use.
      const used = agentSecrets.findForRun(
        found.map(({ id }) => id),
        place,
      )
      // Counts after the approval and before the run: a refused call leaves no use, a command that
      // fails does.
      await agentSecrets.recordRun(used, place)
      const cwd = findFolder(context.sessionId)
      const { bash: shell } = createDefaultExecutors({
        scope: () => approvals.buildSessionScope(context.sessionId),
        artifactStore,
      })
      if (!shell) throw new Error('This machine has no shell that runs commands.')
      // In the order of handed, so the index joins each value to its variable.
      const values = used.map(({ value }) => value)
      const files = new SecretFiles()
      try {
        // Inside the try, so that files already written are removed when a later one cannot be.
        const env = Object.fromEntries(
          handed.map(({ variable, isFile }, index) => {
            const value = values[index]!
            return [variable, isFile ? files.write(variable, value) : value]
          }),
        )
        // The values go along twice: as env for the command, and as secrets for the shell, which
        // has to keep them out of the output.
        const [result] = await executeShellCommands([input.command], {
          executor: (command, folder, ownContext) => shell(command, folder, ownContext, { env, secrets: values }),
          cwd,
          context,
          timeoutMs: COMMAND_TIMEOUT_MS,
        })
        const { error } = result!
        // An error text may quote a value, so whole occurrences become [secret].
        return error === undefined ? result : { ...result, error: maskWholeSecrets(error, values, '[secret]') }
      } finally {
        files.remove()
      }
    },
    async secretsGenerate(input, context) {
      const { policy, ...request } = input
      // Drawn before anyone is asked, so a policy that cannot be met fails without a question:
      // nine digits do not fit into eight characters.
      const value = generateSecret(policy)
      const stored = await store('secrets_generate', { ...request, ...placeOf(context, input), value }, context)
      const verb = stored.created ? 'Created' : 'Regenerated'
      const message = `${verb} secret "${stored.name}" (${stored.length} characters). The value is stored in the vault and is not shown; use browser_type_secret to fill it into a form.`
      return { ...stored, message: message + remarkOnWebsite(stored) }
    },
    async secretsSave(input, context) {
      // The place is spread last, so the project and session come from the context, whatever the
      // input holds.
      const stored = await store('secrets_save', { ...input, ...placeOf(context, input) }, context)
      const verb = stored.created ? 'Saved' : 'Updated'
      const message = `${verb} secret "${stored.name}" (${stored.length} characters) in the vault.`
      return { ...stored, message: message + remarkOnWebsite(stored) }
    },
    async secretsGroup({ secret, group: wanted = null }, context) {
      // Looked up and changed without a place, unlike the website below.
      const target = agentSecrets.peekAny(secret)
      await approve('secrets_group', { secret: label(target), group: wanted }, context)
      const { id, name, group } = await agentSecrets.setGroup({ secret: target.id, group: wanted })
      const place = group ? `now in group "${group.name}"` : 'no longer in any group'
      return { id, name, group: group?.name ?? null, message: `Secret "${name}" is ${place}.` }
    },
    async secretsSetWebsite(input, context) {
      const place = placeOf(context, input)
      const origin = toOrigin(input.origin)
      const target = agentSecrets.peekSecret(input.secret, place)
      const shown = { secret: label(target), website: origin, ...(target.origin && { before: target.origin }) }
      await approve('secrets_set_website', shown, context)
      const answer = await agentSecrets.setWebsite({ ...place, secret: target.id, origin })
      const before = answer.previousOrigin === null ? '' : ` (was ${answer.previousOrigin})`
      const where = origin === '*' ? 'any website' : origin
      return { ...answer, message: `Secret "${answer.name}" now works on ${where}${before}.` }
    },
  } satisfies SecretExecutors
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

function remarkOnWebsite({ origin }: Website): string {
  return origin === undefined ? ' It has no website yet, so it cannot be typed into a page.' : ''
}

/** Agents give the whole address of a page. */
function toOrigin(address: string): string {
  if (address === '*') return address
  const url = URL.parse(address)
  // URL.parse answers null where new URL would throw, so the agent gets this message.
  if (!url) throw new Error(`"${address}" is no address.`)
  // The origin has no path or query left. One that is not HTTPS is refused here, before the person
  // is asked.
  requireOrigin(url.origin)
  return url.origin
}

/** Two secrets may share a name, and differ in where they are for. */
function label({ name, environments }: { name: string; environments: readonly string[] }): string {
  return [name, ...environments].join(' · ')
}

function requireOwnVariables(variables: readonly string[]): void {
  // indexOf finds the first place of a name, so in A, B, A the last one, at 2, gets 0 and is
  // reported.
  const shared = variables.find((variable, index) => variables.indexOf(variable) !== index)
  if (shared !== undefined) throw new Error(`Two secrets cannot share the variable ${shared}: name another with "env".`)
}

function nameVariable(name: string): string {
  // NFKD splits an accented letter into letter and accent, and the accent is among the characters
  // that become _. "Deploy key" gives DEPLOY_KEY, "Café 2" gives CAFE_2, and "Crème" gives CRE_ME.
  // Each run becomes a single _, so there is at most one to cut at either end.
  const variable = name
    .normalize('NFKD')
    .replaceAll(/[^A-Za-z\d]+/g, '_')
    .replaceAll(/^_|_$/g, '')
    .toUpperCase()
  // A name without Latin letters or digits, such as "ключ", leaves nothing to call the variable.
  if (variable === '') {
    const message = `El secreto "${name}" no da un nombre de variable válido: indica "env".`
    throw localizedError(message, 'vault.errors.noVariable', { name })
  }
  // A variable cannot begin with a digit: "2fa" becomes _2FA.
  return /^\d/.test(variable) ? `_${variable}` : variable
}
