/*
 * Runs an account service on a database file in a folder of the test's own and writes its
 * organization, accounts, sessions and members straight into the tables. Requests are handed to
 * the service's handler as objects, so nothing goes over a network. What askAs returns has the
 * shape that a project service asks through.
 */
import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { openAccountService } from '@loomdesk/account-service'
import { loadSqliteDb } from '@loomdesk/engine-shared/db'
import { onTestFinished } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import type { AskAccountsService } from '../account/index.ts'

/**
 * With null a person gets an account and a session but no membership.
 */
const roles = { ana: 'owner', eva: 'member', guest: 'guest', stranger: null } as const
export type Person = keyof typeof roles

/** An account service of its own with the organization "team". Everybody is called like their account. */
export function openTeam({ now = Date.now } = {}) {
  const folder = useFolder()
  const file = join(folder, 'account.db')
  const service = openAccountService({
    file,
    publicUrl: 'https://accounts.example',
    outbox: join(folder, 'outbox'),
    log: {
      info() {},
      error({ err }: { err?: unknown }) {
        // An error that the service would otherwise only log is thrown.
        throw err
      },
    },
    now,
  })
  onTestFinished(() => service.close())

  // Invitations come later.
  const db = loadSqliteDb(file)
  db.exec("INSERT INTO organizations VALUES ('team', 'Team', 'team', 0, '')")
  for (const [name, role] of Object.entries(roles)) {
    db.prepare("INSERT INTO accounts VALUES (?1, ?1 || '@example.org', 1, ?1, '', NULL, NULL, '')").run(name)
    // The session is stored under the digest of its token. The token is the person's plain name,
    // which askAs sends along.
    const digest = createHash('sha256').update(name).digest('hex')
    db.prepare("INSERT INTO sessions VALUES (?, ?, '', '9999')").run(digest, name)
    if (role) db.prepare("INSERT INTO members VALUES ('team', ?, ?, '')").run(name, role)
  }
  db.close()

  return {
    askAs:
      (person: Person): AskAccountsService =>
      async (method, path, body) => {
        const response = await service.handle(
          new Request(new URL(path, 'https://accounts.example'), {
            method,
            headers: { authorization: `Bearer ${person}` },
            ...(body && { body: JSON.stringify(body) }),
          }),
        )
        // The body is read for refusals too, since the code that explains them is in it.
        const data = (await response.json()) as { code?: string }
        return response.ok
          ? { ok: true, data, token: null }
          : { ok: false, status: response.status, code: data.code ?? null }
      },
  }
}
