/*
 * Creates the tables of the account database and brings an older one up to date. SQLite's
 * user_version counts the steps already run, so a database at 0 gets all three and one at 2 just
 * the added attachments column. A new step therefore goes at the end, since moving one would shift
 * the numbers that existing databases hold. By the foreign keys, deleting an organization reaches
 * its members and projects and what hangs on those, whereas deleting an account removes its
 * sessions and memberships but only empties its references in plans and attempts.
 */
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
  `CREATE TABLE projects (
     id TEXT PRIMARY KEY,
     organization_id TEXT NOT NULL REFERENCES organizations ON DELETE CASCADE,
     title TEXT NOT NULL,
     phase TEXT NOT NULL DEFAULT 'idea',
     flags TEXT NOT NULL DEFAULT '[]',
     document TEXT NOT NULL,
     version INTEGER NOT NULL DEFAULT 1,
     analysis_closed_at TEXT,
     analysis_closed_by TEXT,
     repo_path TEXT,
     budget_usd REAL,
     created_at TEXT NOT NULL,
     updated_at TEXT NOT NULL
   ) STRICT;
   CREATE INDEX projects_by_organization ON projects (organization_id);
   CREATE TABLE contributions (
     id TEXT PRIMARY KEY,
     project_id TEXT NOT NULL REFERENCES projects ON DELETE CASCADE,
     block_id TEXT,
     author_name TEXT NOT NULL,
     author_kind TEXT NOT NULL,
     model TEXT,
     document_version INTEGER NOT NULL,
     text TEXT NOT NULL,
     created_at TEXT NOT NULL,
     picked_up TEXT
   ) STRICT;
   CREATE INDEX contributions_by_project ON contributions (project_id);
   CREATE TABLE attachments (
     id TEXT PRIMARY KEY,
     project_id TEXT NOT NULL REFERENCES projects ON DELETE CASCADE,
     name TEXT NOT NULL,
     size_bytes INTEGER NOT NULL,
     content_type TEXT NOT NULL,
     storage_key TEXT NOT NULL,
     created_at TEXT NOT NULL
   ) STRICT;
   CREATE INDEX attachments_by_project ON attachments (project_id);
   CREATE TABLE plans (
     project_id TEXT NOT NULL REFERENCES projects ON DELETE CASCADE,
     id TEXT NOT NULL,
     title TEXT NOT NULL,
     description TEXT NOT NULL,
     phase TEXT NOT NULL DEFAULT 'refinar',
     launched INTEGER NOT NULL DEFAULT 0,
     flags TEXT NOT NULL DEFAULT '[]',
     pr_url TEXT,
     order_hint INTEGER NOT NULL,
     created_at TEXT NOT NULL,
     updated_at TEXT NOT NULL,
     reserved_by TEXT REFERENCES accounts ON DELETE SET NULL,
     reserved_until TEXT,
     branch TEXT,
     remote TEXT,
     last_pushed_commit TEXT,
     handoff_summary TEXT,
     handoff_by TEXT,
     handoff_at TEXT,
     PRIMARY KEY (project_id, id)
   ) STRICT;
   CREATE INDEX plans_by_holder ON plans (reserved_by);
   CREATE TABLE plan_tasks (
     project_id TEXT NOT NULL,
     plan_id TEXT NOT NULL,
     id TEXT NOT NULL,
     title TEXT NOT NULL,
     depends_on TEXT NOT NULL,
     order_hint INTEGER NOT NULL,
     status TEXT NOT NULL,
     origin TEXT NOT NULL,
     created_at TEXT NOT NULL,
     updated_at TEXT NOT NULL,
     PRIMARY KEY (project_id, plan_id, id),
     FOREIGN KEY (project_id, plan_id) REFERENCES plans ON DELETE CASCADE
   ) STRICT;
   CREATE TABLE plan_attempts (
     id TEXT PRIMARY KEY,
     project_id TEXT NOT NULL,
     plan_id TEXT NOT NULL,
     session_id TEXT NOT NULL,
     started_by TEXT REFERENCES accounts ON DELETE SET NULL,
     started_by_name TEXT NOT NULL,
     started_at TEXT NOT NULL,
     finished_at TEXT,
     outcome TEXT,
     FOREIGN KEY (project_id, plan_id) REFERENCES plans ON DELETE CASCADE
   ) STRICT;
   CREATE INDEX plan_attempts_by_plan ON plan_attempts (project_id, plan_id);
   CREATE INDEX plan_attempts_by_person ON plan_attempts (started_by);
   CREATE TABLE checklists (
     id TEXT PRIMARY KEY,
     project_id TEXT NOT NULL REFERENCES projects ON DELETE CASCADE,
     title TEXT NOT NULL,
     order_hint INTEGER NOT NULL,
     created_at TEXT NOT NULL,
     updated_at TEXT NOT NULL
   ) STRICT;
   CREATE INDEX checklists_by_project ON checklists (project_id);
   CREATE TABLE checklist_categories (
     id TEXT PRIMARY KEY,
     checklist_id TEXT NOT NULL REFERENCES checklists ON DELETE CASCADE,
     title TEXT NOT NULL,
     order_hint INTEGER NOT NULL,
     hidden INTEGER NOT NULL DEFAULT 0
   ) STRICT;
   CREATE INDEX checklist_categories_by_checklist ON checklist_categories (checklist_id);
   CREATE TABLE checklist_items (
     id TEXT PRIMARY KEY,
     checklist_id TEXT NOT NULL REFERENCES checklists ON DELETE CASCADE,
     category_id TEXT REFERENCES checklist_categories ON DELETE CASCADE,
     title TEXT NOT NULL,
     status TEXT NOT NULL,
     start_date TEXT,
     due_date TEXT,
     end_date TEXT,
     detail TEXT NOT NULL,
     comments TEXT NOT NULL,
     order_hint INTEGER NOT NULL,
     version INTEGER NOT NULL DEFAULT 1,
     updated_at TEXT NOT NULL,
     updated_by TEXT,
     hidden INTEGER NOT NULL DEFAULT 0
   ) STRICT;
   CREATE INDEX checklist_items_by_checklist ON checklist_items (checklist_id);
   CREATE INDEX checklist_items_by_category ON checklist_items (category_id);`,
  `ALTER TABLE attachments ADD COLUMN uploaded_by TEXT NOT NULL DEFAULT '';`,
]

/**
 * Has to run before the tables are queried and may run at each start: with a current database it
 * only sets the journal mode. That happens ahead of the transaction because SQLite does not change
 * into or out of WAL inside one. The mode is kept in the database file, so later connections find
 * it set.
 */
export function prepareSchema(db: SqliteDb): void {
  // Changes are on the disk several times sooner, and a copy of the database holds nobody up.
  db.exec('PRAGMA journal_mode = WAL')
  // Spares a current database the transaction. A higher number, as a program with more steps
  // leaves it, returns here too, and the tables are then used as they are.
  if (readVersion(db) >= steps.length) return
  // Table changes and user_version both belong to the transaction in SQLite, so the steps and the
  // new number take hold together. Were they separate, a stop between them would leave tables
  // without the matching number, and the next start would try to create the same tables again and
  // fail.
  inTransaction(db, () => {
    // Another process may have migrated the database meanwhile.
    for (const step of steps.slice(readVersion(db))) db.exec(step)
    db.exec(`PRAGMA user_version = ${steps.length}`)
  })
}

/**
 * A database that was just created answers 0, which makes the slice begin at the first step. The
 * number is asked for anew on each call, and the second look inside the transaction depends on
 * that.
 */
function readVersion(db: SqliteDb): number {
  return Number(db.prepare('PRAGMA user_version').get()?.user_version)
}
