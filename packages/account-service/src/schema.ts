import { inTransaction, type SqliteDb } from '@loomdesk/engine-shared/db'

/** Each brings the database one version further. What has been released stays as it is. */
const steps = [
  `CREATE TABLE accounts (
     id TEXT PRIMARY KEY,
     email TEXT NOT NULL UNIQUE,
     email_verified INTEGER NOT NULL DEFAULT 0,
     name TEXT NOT NULL,
     last_name TEXT NOT NULL,
     country TEXT,
     password TEXT,
     created_at TEXT NOT NULL
   ) STRICT;
   CREATE TABLE sessions (
     token_hash TEXT PRIMARY KEY,
     account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
     created_at TEXT NOT NULL,
     expires_at TEXT NOT NULL
   ) STRICT;
   CREATE INDEX sessions_by_account ON sessions (account_id);
   CREATE TABLE mail_links (
     token_hash TEXT PRIMARY KEY,
     account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
     purpose TEXT NOT NULL,
     expires_at TEXT NOT NULL
   ) STRICT;
   CREATE INDEX mail_links_by_account ON mail_links (account_id);
   CREATE TABLE organizations (
     id TEXT PRIMARY KEY,
     name TEXT NOT NULL,
     slug TEXT NOT NULL UNIQUE,
     personal INTEGER NOT NULL,
     created_at TEXT NOT NULL
   ) STRICT;
   CREATE TABLE members (
     organization_id TEXT NOT NULL REFERENCES organizations ON DELETE CASCADE,
     account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
     role TEXT NOT NULL,
     created_at TEXT NOT NULL,
     PRIMARY KEY (organization_id, account_id)
   ) STRICT;
   CREATE INDEX members_by_account ON members (account_id);`,
]

export function prepareSchema(db: SqliteDb): void {
  if (readVersion(db) >= steps.length) return
  inTransaction(db, () => {
    // Another process may have been faster.
    for (const step of steps.slice(readVersion(db))) db.exec(step)
    db.exec(`PRAGMA user_version = ${steps.length}`)
  })
}

function readVersion(db: SqliteDb): number {
  return Number(db.prepare('PRAGMA user_version').get()?.user_version)
}
