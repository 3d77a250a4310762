/*
 * Answers the requests about a person's own account, from sign-up to deletion, as a table keyed by
 * method and path. Where a handler sends a mail or checks a password, it validates the input and
 * counts the attempt before that work starts. A problem leaves as a thrown HttpRefusal with a
 * status and a code. The session and password checks are exported because the organization and
 * page routes apply the same rules.
 */
import { AUTH_PASSWORD_MAX_LENGTH, AUTH_PASSWORD_MIN_LENGTH, COUNTRY_CODES } from '@loomdesk/ipc/constants/auth'
import { z } from 'zod'
import type { Account, AccountStore, LinkPurpose, Session } from './accountStore.ts'
import type { AttemptLimit } from './attemptLimit.ts'
import type { Outbox } from './outbox.ts'
import { readLanguage } from './pages.ts'
import type { Passwords } from './passwords.ts'
import { readBody, HttpRefusal, type Routes } from './routing.ts'

export interface RouteNeeds {
  accounts: AccountStore
  attempts: AttemptLimit
  outbox: Outbox
  passwords: Passwords
}

const Email = z.string().transform((text) => text.trim().toLowerCase())
/**
 * An unknown country does not fail the request: "ZZ" and a missing code both become null, while
 * "ES" stays.
 */
const Profile = z.object({
  name: z.string().trim().max(200),
  lastName: z.string().trim().max(200),
  country: z
    .string()
    .nullish()
    .transform((code) => (code && COUNTRY_CODES.includes(code) ? code : null)),
})

// The addresses of pages that callers send are not followed: who asks for a mail to somebody else could otherwise have the
// secret of its link sent to a page of his own.
const MailRequest = z.object({ email: Email })

/** What one person does with the own account. */
export function accountRoutes({ accounts, attempts, outbox, passwords }: RouteNeeds): Routes {
  // Asking already counts, so call this once per request. The prefix in the subject keeps the
  // counts apart: failed sign-ins do not use up the mails of the same address.
  function limit(subject: string): void {
    if (!attempts.allows(subject)) throw new HttpRefusal(429, 'TOO_MANY_REQUESTS')
  }

  // The store keeps only a digest of the token, so it has to go into the mail now and cannot be
  // looked up later.
  function sendLink(account: Account, purpose: LinkPurpose, request: Request): void {
    const token = accounts.createLink(account.id, purpose)
    outbox.send({ to: account.email, purpose, token, language: readLanguage(request) })
  }

  return {
    async 'POST /sign-up/email'(request) {
      const { email, password, ...profile } = await readBody(
        request,
        Profile.extend({ email: Email, password: z.string() }),
      )
      requireEmail(email)
      requireGoodPassword(password)
      // Sign-up, confirmation and reset share this count per address. It comes before the hashing,
      // so that a refused attempt costs none.
      limit(`mail ${email}`)
      const account = accounts.create(email, await passwords.hash(password), profile)
      if (!account) throw new HttpRefusal(400, 'USER_ALREADY_EXISTS')
      sendLink(account, 'verify', request)
      return Response.json({ user: account })
    },

    async 'POST /send-verification-email'(request) {
      const { email } = await readBody(request, MailRequest)
      requireEmail(email)
      limit(`mail ${email}`)
      const account = accounts.findByEmail(email)
      // An unknown or already confirmed address gets the same answer, so the reply does not tell
      // which it was.
      if (account && !account.emailVerified) sendLink(account, 'verify', request)
      return Response.json({ status: true })
    },

    async 'POST /request-password-reset'(request) {
      const { email } = await readBody(request, MailRequest)
      requireEmail(email)
      limit(`mail ${email}`)
      const account = accounts.findByEmail(email)
      if (account) sendLink(account, 'reset', request)
      return Response.json({ status: true })
    },

    async 'POST /sign-in/email'(request) {
      const { email, password } = await readBody(request, z.object({ email: Email, password: z.string() }))
      requireEmail(email)
      limit(`sign-in ${email}`)
      const account = accounts.findByEmail(email)
      // This runs for an unknown address too, then without a hash, and both cases end in the same
      // 401.
      const isRight = await passwords.isRight(password, account && accounts.passwordOf(account.id))
      if (!account || !isRight) throw new HttpRefusal(401, 'INVALID_EMAIL_OR_PASSWORD')
      // Only after the password check, so that nobody without the password learns the state of the
      // account.
      if (!account.emailVerified) throw new HttpRefusal(403, 'EMAIL_NOT_VERIFIED')
      attempts.forget(`sign-in ${email}`)
      return Response.json({ user: account }, { headers: { 'set-auth-token': accounts.openSession(account.id) } })
    },

    'GET /social/providers': () => Response.json({ google: false }),

    'GET /get-session'(request) {
      const session = findSession(accounts, request)
      if (!session) return Response.json(null)
      const { account, createdAt, expiresAt } = session
      return Response.json({ user: account, session: { createdAt, expiresAt } })
    },

    'POST /sign-out'(request) {
      const token = readToken(request)
      if (token) accounts.closeSession(token)
      return Response.json({ success: true })
    },

    async 'POST /update-user'(request) {
      const { account } = requireSession(accounts, request)
      // All three profile fields are overwritten: a body without a country sets it to null.
      accounts.update(account.id, await readBody(request, Profile))
      return Response.json({ status: true })
    },

    async 'POST /delete-user'(request) {
      const { account } = requireSession(accounts, request)
      const { password } = await readBody(request, z.object({ password: z.string().optional() }))
      if (password === undefined) throw new HttpRefusal(400, 'PASSWORD_REQUIRED')
      // Counted by account, so that a session token alone does not allow endless guesses at the
      // password.
      limit(`delete ${account.id}`)
      if (!(await passwords.isRight(password, accounts.passwordOf(account.id))))
        throw new HttpRefusal(401, 'INVALID_PASSWORD')
      accounts.delete(account.id)
      return Response.json({ success: true })
    },
  }
}

export function requireSession(accounts: AccountStore, request: Request): Session {
  const session = findSession(accounts, request)
  if (!session) throw new HttpRefusal(401, 'INVALID_TOKEN')
  return session
}

export function requireGoodPassword(password: string): void {
  if (password.length < AUTH_PASSWORD_MIN_LENGTH) throw new HttpRefusal(400, 'PASSWORD_TOO_SHORT')
  if (password.length > AUTH_PASSWORD_MAX_LENGTH) throw new HttpRefusal(400, 'PASSWORD_TOO_LONG')
}

function requireEmail(email: string): void {
  // The address becomes a header line of the mail. Refusing whitespace keeps a line break from
  // starting another header.
  if (email.length > 254 || !/^[^\s@<>]+@[^\s@<>]+\.[^\s@<>]+$/.test(email)) throw new HttpRefusal(400, 'INVALID_EMAIL')
}

function findSession(accounts: AccountStore, request: Request): Session | undefined {
  const token = readToken(request)
  return token === undefined ? undefined : accounts.findSession(token)
}

function readToken(request: Request): string | undefined {
  return /^Bearer (\S+)$/i.exec(request.headers.get('authorization') ?? '')?.[1]
}
