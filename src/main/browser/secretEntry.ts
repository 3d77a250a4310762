import type { BrowserLoginInput } from '@loomdesk/engine-core/tools'
import { withTimeout } from '@loomdesk/engine-shared'
import type { BrowserController } from './browserController.ts'
import type { PageNode } from './pageFrames.ts'
import { enterSecret, setValue } from './pageScripts.ts'

type FieldKind = 'username' | 'password'

/** Gets a secret for the site that the tab shows. What it fails with is told to the agent. */
type Resolve<Secret> = (origin: string) => Promise<Secret>

interface Login {
  username?: string
  value: string
}

export interface LoginResolvers {
  resolve: Resolve<Login>
  resolveUsername: Resolve<string>
}

export interface LoginResult {
  status: 'submitted' | 'needs-user-action'
  message: string
}

const CANCELLED: LoginResult = { status: 'needs-user-action', message: 'Cancelled. Nothing was sent.' }

/**
 * How long a page may take to use the password. Many ask their server something before they take it out of its field.
 */
const USE_MS = 5000
const EMPTYING_MS = 1000

/** Writes a secret into a field of the page. Nothing that it answers or fails with holds the secret. */
export async function typeSecret(
  controller: BrowserController,
  { ref, field = 'password' }: { ref: string; field?: FieldKind | undefined },
  resolve: Resolve<string>,
  signal?: AbortSignal,
): Promise<string> {
  controller.frames.requireNode(ref)
  signal?.throwIfAborted()
  const origin = await controller.currentHttpsOrigin()
  return controller.whileEntering(async () => {
    const value = await resolve(origin)
    signal?.throwIfAborted()
    try {
      await fill(controller, { ref, field, value, origin, signal })
    } catch (error) {
      signal?.throwIfAborted()
      if (error instanceof RefusedFieldError) throw error
      // oxlint-disable-next-line preserve-caught-error -- what the browser says of a failed command may hold the secret
      throw new Error('The secret could not be typed. Read the page again.')
    }
    return `The ${field} was typed into [${ref}].`
  })
}

/** Fills in and sends the form of a login. */
export async function loginWithSecret(
  controller: BrowserController,
  input: BrowserLoginInput,
  { resolve, resolveUsername }: LoginResolvers,
  signal?: AbortSignal,
): Promise<LoginResult> {
  if (signal?.aborted) return CANCELLED
  const origin = await controller.currentHttpsOrigin()
  return controller.whileEntering(async () => {
    const { usernameRef, passwordRef } = input
    const login = passwordRef === undefined ? undefined : await resolve(origin)
    const username = usernameRef === undefined ? undefined : (login?.username ?? (await resolveUsername(origin)))
    if (signal?.aborted) return CANCELLED
    try {
      return await signIn(controller, input, { login, username, origin, signal })
    } catch (error) {
      if (signal?.aborted && error === signal.reason) return CANCELLED
      // oxlint-disable-next-line preserve-caught-error -- what the browser says of a failed command may hold the password
      throw new Error(
        'The login failed. Read the page again, and check that the references are those of its fields for the user name and the password.',
      )
    }
  })
}

async function signIn(
  controller: BrowserController,
  { usernameRef, passwordRef, submitRef }: BrowserLoginInput,
  { login, username, origin, signal }: Pick<Entry, 'origin' | 'signal' | 'username'> & { login: Login | undefined },
): Promise<LoginResult> {
  const filled: PageNode[] = []
  try {
    if (usernameRef !== undefined && username !== undefined) {
      filled.push(await fill(controller, { ref: usernameRef, field: 'username', value: username, origin, signal }))
    }
    if (passwordRef === undefined || !login) {
      await controller.clickNow(submitRef!, signal)
      // Pages with several steps read the name again with the password.
      filled.length = 0
      return submitted()
    }
    const { value } = login
    const field = await fill(controller, {
      ref: passwordRef,
      field: 'password',
      value,
      origin,
      username: login.username,
      signal,
    })
    filled.push(field)
    signal?.throwIfAborted()
    const use = followUse(controller, value)
    await (submitRef === undefined ? controller.pressEnter(field) : controller.clickNow(submitRef, signal))
    return await use
  } finally {
    const emptying = filled.map((node) => controller.frames.call(node, setValue, ''))
    // Most pages have gone by then, and one that is busy tells nothing.
    await withTimeout(Promise.allSettled(emptying), EMPTYING_MS, 'The page is busy.').catch(() => {})
  }
}

/** What is written into a field, and on which site. */
interface Entry {
  ref: string
  field: FieldKind
  value: string
  origin: string
  username?: string | undefined
  signal: AbortSignal | undefined
}

/** Why a field does not take the secret. */
class RefusedFieldError extends Error {}

async function fill(
  controller: BrowserController,
  { ref, field, value, origin, username, signal }: Entry,
): Promise<PageNode> {
  const { frames, protection } = controller
  const node = frames.requireNode(ref)
  const enter = async (text?: string) => {
    const problem = await frames.call(node, enterSecret, field, origin, text)
    if (problem) throw new RefusedFieldError(describeProblem(problem, ref, field))
  }
  await enter()
  // A busy page may have let it wait long.
  signal?.throwIfAborted()
  // The page's scripts have the password as soon as the field does.
  if (field === 'password') await protection.add(value, origin, username)
  await enter(value)
  return node
}

function describeProblem(problem: string, ref: string, field: FieldKind): string {
  const [code = '', type = '?'] = problem.split(':')
  switch (code) {
    case 'origin-changed':
      return 'The page changed origin; reread it and try again'
    case 'not-input':
      return `[${ref}] is not a text input on this page`
    case 'not-editable':
      return `[${ref}] is disabled or read-only`
    case 'wrong-type':
      return `[${ref}] is not a ${field} field (it is a "${type}" input)`
    default:
      return 'The field could not be filled; reread the page'
  }
}

/** Resolves when the page has sent the password or has gone elsewhere, and at last after a while. */
async function followUse({ view, protection }: BrowserController, password: string): Promise<LoginResult> {
  const { promise, resolve } = Promise.withResolvers<'sent' | 'left' | 'idle'>()
  const stopWatching = protection.watch.onSent((sent) => {
    if (sent.password === password && sent.outcome === 'sent') resolve('sent')
  })
  const stopFollowing = view.on('event', ({ method, params }) => {
    if (method === 'Page.frameNavigated' && (params['frame'] as { id: string }).id === view.targetId) resolve('left')
  })
  const timer = setTimeout(() => resolve('idle'), USE_MS)
  const use = await promise
  clearTimeout(timer)
  stopWatching()
  stopFollowing()
  const warnings = protection.takeWarnings()
  if (warnings.length > 0 && use !== 'sent') return { status: 'needs-user-action', message: warnings.join('\n') }
  const hint =
    'The page has not sent the password yet. If it has a button for that, use interactive mode with submitRef.'
  return submitted([...warnings, ...(use === 'idle' ? [hint] : [])])
}

function submitted(remarks: readonly string[] = []): LoginResult {
  const message = 'The form was submitted, but authentication is not confirmed: read the page to find out.'
  return { status: 'submitted', message: [message, ...remarks].join('\n') }
}
