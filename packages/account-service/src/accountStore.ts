import { createHash, randomBytes, randomUUID } from 'node:crypto'
import { inTransaction, type SqliteDb, type SqliteRow } from '@loomdesk/engine-shared/db'
import type { AccountUser } from '@loomdesk/ipc/areas/auth'
import type { Organization } from '@loomdesk/ipc/areas/team'

export type Account = Omit<AccountUser, 'lastLoginAt'>

export interface Profile {
  name: string
  lastName: string
  country: string | null
}

export interface Session {
  account: Account
  createdAt: string
  expiresAt: string
}

export interface LocalSession {
  token: string
  user: Account
}

export type LinkPurpose = 'verify' | 'reset'

const HOUR_MS = 60 * 60 * 1000
const DAY_MS = 24 * HOUR_MS
const SESSION_MS = 30 * DAY_MS
const linkLifetimes: Record<LinkPurpose, number> = { verify: 7 * DAY_MS, reset: HOUR_MS }

/**
 * The id of the local account in every database, so that the application still finds its data after the database was
 * made anew.
 */
const LOCAL_ID = 'local'

/** Keeps accounts, sessions and organizations. Of tokens, the database holds only digests. */
export class AccountStore {
  readonly #db: SqliteDb
  readonly #now: () => number
  /** Its token is never written anywhere. */
  #localSession: { tokenHash: string; createdAt: string } | undefined

  constructor({ db, now }: { db: SqliteDb; now: () => number }) {
    this.#db = db
    this.#now = now
  }

  /** Answers nothing when the address has an account. */
  create(email: string, password: string, profile: Profile): Account | undefined {
    return inTransaction(this.#db, () => {
      if (this.findByEmail(email)) return undefined
      return this.#insert({ id: randomUUID(), email, password, ...profile })
    })
  }

  find(id: string): Account | undefined {
    return toAccount(this.#db.prepare('SELECT * FROM accounts WHERE id = ?').get(id))
  }

  findByEmail(email: string): Account | undefined {
    return toAccount(this.#db.prepare('SELECT * FROM accounts WHERE email = ?').get(email))
  }

  /** Answers the password's hash as `Passwords` made it. */
  passwordOf(id: string): string | undefined {
    const row = this.#db.prepare('SELECT password FROM accounts WHERE id = ?').get(id)
    return row?.password ? String(row.password) : undefined
  }

  update(id: string, { name, lastName, country }: Profile): void {
    this.#db
      .prepare('UPDATE accounts SET name = ?, last_name = ?, country = ? WHERE id = ?')
      .run(name, lastName, country, id)
  }

  delete(id: string): void {
    inTransaction(this.#db, () => {
      // Only the account's own: others may have let it into theirs.
      this.#db.prepare('DELETE FROM organizations WHERE personal = 1 AND id = ?').run(id)
      this.#db.prepare('DELETE FROM accounts WHERE id = ?').run(id)
    })
  }

  confirmEmail(id: string): void {
    this.#db.prepare('UPDATE accounts SET email_verified = 1 WHERE id = ?').run(id)
  }

  /** Ends all sessions: who sets a new password may have lost the old one to somebody else. */
  replacePassword(id: string, password: string): void {
    inTransaction(this.#db, () => {
      this.#db.prepare('UPDATE accounts SET password = ? WHERE id = ?').run(password, id)
      this.#db.prepare('DELETE FROM sessions WHERE account_id = ?').run(id)
      this.#db.prepare('DELETE FROM mail_links WHERE account_id = ?').run(id)
    })
  }

  /** Answers the session's token. */
  openSession(accountId: string): string {
    const token = createToken()
    const now = this.#now()
    this.#db.prepare('DELETE FROM sessions WHERE expires_at <= ?').run(toIso(now))
    this.#db
      .prepare('INSERT INTO sessions (token_hash, account_id, created_at, expires_at) VALUES (?, ?, ?, ?)')
      .run(digest(token), accountId, toIso(now), toIso(now + SESSION_MS))
    return token
  }

  /** A session that is used ends 30 days after its last day. */
  findSession(token: string): Session | undefined {
    const tokenHash = digest(token)
    if (tokenHash === this.#localSession?.tokenHash) return this.#findLocalSession(this.#localSession.createdAt)

    const now = this.#now()
    const row = this.#db
      .prepare('SELECT account_id, created_at, expires_at FROM sessions WHERE token_hash = ? AND expires_at > ?')
      .get(tokenHash, toIso(now))
    const account = row && this.find(String(row.account_id))
    if (!account) return undefined
    const session = { account, createdAt: String(row.created_at), expiresAt: String(row.expires_at) }
    // Once a day is enough: every change waits for the disk.
    if (session.expiresAt > toIso(now + SESSION_MS - DAY_MS)) return session
    const expiresAt = toIso(now + SESSION_MS)
    this.#db.prepare('UPDATE sessions SET expires_at = ? WHERE token_hash = ?').run(expiresAt, tokenHash)
    return { ...session, expiresAt }
  }

  closeSession(token: string): void {
    this.#db.prepare('DELETE FROM sessions WHERE token_hash = ?').run(digest(token))
  }

  openLocalSession(): LocalSession {
    const user = this.find(LOCAL_ID) ?? this.#createLocalAccount()
    const token = createToken()
    this.#localSession = { tokenHash: digest(token), createdAt: toIso(this.#now()) }
    return { token, user }
  }

  /** Answers the token for a link in a mail. */
  createLink(accountId: string, purpose: LinkPurpose): string {
    const token = createToken()
    const now = this.#now()
    this.#db.prepare('DELETE FROM mail_links WHERE expires_at <= ?').run(toIso(now))
    this.#db
      .prepare('INSERT INTO mail_links (token_hash, account_id, purpose, expires_at) VALUES (?, ?, ?, ?)')
      .run(digest(token), accountId, purpose, toIso(now + linkLifetimes[purpose]))
    return token
  }

  /** Answers the id of the account that the link was sent to. */
  findLink(token: string, purpose: LinkPurpose): string | undefined {
    const row = this.#db
      .prepare('SELECT account_id FROM mail_links WHERE token_hash = ? AND purpose = ? AND expires_at > ?')
      .get(digest(token), purpose, toIso(this.#now()))
    return row ? String(row.account_id) : undefined
  }

  /** The personal one first. */
  organizationsOf(accountId: string): Organization[] {
    return this.#db
      .prepare(
        `SELECT id, name, slug, personal, role FROM organizations JOIN members ON organization_id = id
         WHERE account_id = ? ORDER BY personal DESC, name`,
      )
      .all(accountId)
      .map(({ id, name, slug, personal, role }) => ({
        id: String(id),
        name: String(name),
        slug: String(slug),
        personal: personal === 1,
        role: String(role),
      }))
  }

  #findLocalSession(createdAt: string): Session | undefined {
    const account = this.find(LOCAL_ID)
    return account && { account, createdAt, expiresAt: '9999-12-31T23:59:59.999Z' }
  }

  #createLocalAccount(): Account {
    return inTransaction(this.#db, () => {
      const madeMeanwhile = this.find(LOCAL_ID)
      if (madeMeanwhile) return madeMeanwhile
      this.#insert({
        id: LOCAL_ID,
        email: 'local@loomdesk.invalid',
        password: null,
        name: '',
        lastName: '',
        country: null,
      })
      this.confirmEmail(LOCAL_ID)
      return this.find(LOCAL_ID) as Account
    })
  }

  /** Every account has an organization of its own, whose id is the account's. */
  #insert(account: Profile & { id: string; email: string; password: string | null }): Account {
    const { id, email, password, name, lastName, country } = account
    const createdAt = toIso(this.#now())
    this.#db
      .prepare(
        `INSERT INTO accounts (id, email, name, last_name, country, password, created_at) VALUES (?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(id, email, name, lastName, country, password, createdAt)
    this.#db
      .prepare('INSERT INTO organizations (id, name, slug, personal, created_at) VALUES (?, ?, ?, 1, ?)')
      .run(id, 'Personal', `personal-${id}`, createdAt)
    this.#db
      .prepare(`INSERT INTO members (organization_id, account_id, role, created_at) VALUES (?, ?, 'owner', ?)`)
      .run(id, id, createdAt)
    return this.find(id) as Account
  }
}

function toAccount(row: SqliteRow | null): Account | undefined {
  if (!row) return undefined
  return {
    id: String(row.id),
    name: String(row.name),
    lastName: String(row.last_name),
    country: row.country === null ? null : String(row.country),
    email: String(row.email),
    emailVerified: row.email_verified === 1,
    createdAt: String(row.created_at),
  }
}

function createToken(): string {
  return randomBytes(32).toString('base64url')
}

/** The tokens are random, so a fast digest protects them as well as a slow one. */
function digest(token: string): string {
  return createHash('sha256').update(token).digest('hex')
}

function toIso(time: number): string {
  return new Date(time).toISOString()
}
