import { loadSqliteDb } from '@loomdesk/engine-shared/db'
import { AccountStore, type LocalSession } from './accountStore.ts'
import { AttemptLimit } from './attemptLimit.ts'
import { accountRoutes } from './accountRoutes.ts'
import { organizationRoutes } from './organizationRoutes.ts'
import { Outbox } from './outbox.ts'
import { pageRoutes } from './pageRoutes.ts'
import { checklistRoutes } from './projects/checklistRoutes.ts'
import { createMemberRoutes } from './projects/memberRoutes.ts'
import { Passwords } from './passwords.ts'
import { planRoutes } from './projects/planRoutes.ts'
import { planTaskRoutes } from './projects/planTaskRoutes.ts'
import { projectRoutes } from './projects/projectRoutes.ts'
import { answerRequest, type Routes, type ServiceLog } from './routing.ts'
import { prepareSchema } from './schema.ts'

interface Needs {
  /** The database. It is made when it is missing. */
  file: string
  /** Where people reach the service: the links in its mails begin with it. */
  publicUrl: string
  /** The folder for the mails. Whoever hosts the service sends them from there. */
  outbox: string
  log: ServiceLog
  now?: () => number
  passwords?: Passwords
}

/** Accounts with their sessions and organizations, over one database file. */
export interface AccountService {
  /** Answers one HTTP request, wherever it comes from. */
  handle(request: Request): Promise<Response>
  /**
   * Opens a session for the program that the service runs in, of the account that belongs to this file and has no
   * password. It lives as long as the service is open.
   */
  openLocalSession(): LocalSession
  close(): void
}

export function openAccountService({
  file,
  publicUrl,
  outbox,
  log,
  now = Date.now,
  passwords = new Passwords(),
}: Needs): AccountService {
  const db = loadSqliteDb(file)
  try {
    prepareSchema(db)
  } catch (error) {
    db.close()
    throw error
  }
  const accounts = new AccountStore({ db, now })
  const needs = {
    accounts,
    attempts: new AttemptLimit(now),
    outbox: new Outbox({ folder: outbox, publicUrl, log, now }),
    passwords,
  }
  const members = createMemberRoutes({ db, accounts, now })
  const routes: Routes = {
    ...accountRoutes(needs),
    ...organizationRoutes(needs),
    ...pageRoutes(needs),
    ...projectRoutes(members),
    ...planRoutes(members),
    ...planTaskRoutes(members),
    ...checklistRoutes(members),
  }

  return {
    handle: (request) => answerRequest(routes, request, log),
    openLocalSession: () => accounts.openLocalSession(),
    close: () => db.close(),
  }
}
