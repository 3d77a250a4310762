/*
 * Supplies sample views for the changes page, the commit settings and the bar, together with the
 * answers that they get instead of a real repository. The session ids `changed` and `clean` choose
 * between the data sets. The files, the diff, the comments and the status describe the same
 * changes, so an edit to one must be carried over to the others.
 */
import type { LineComment } from '@loomdesk/ipc/areas/comment'
import type { ChangedFile } from '@loomdesk/ipc/areas/git'
import { useContext, type ReactNode } from 'react'
import { CircumstancesContext } from '../../contributions/index.ts'
import type { Gallery } from '../../gallery/gallery.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { CommitSettings } from './CommitSettings.tsx'
import { ChangesView } from './ChangesView.tsx'
import { RepositoryBar } from './RepositoryBar.tsx'

const longName = 'packages/storefront/src/components/checkout/a-component-with-a-very-long-name/receipt.test.tsx'

/**
 * The small files add up to 7 lines, far below the `MAX_LINES` of 60,000 in `changesOf.ts`. The
 * lock file has 165,643 and so shows as too large. The image and the renamed file have no lines in
 * the diff, which gives headers that cannot be unfolded.
 */
const files: ChangedFile[] = [
  { path: 'año.sql', kind: 'modified', added: 2, removed: 1 },
  { path: 'logo.png', kind: 'added', added: 0, removed: 0, isBinary: true },
  { path: longName, previousPath: 'src/receipt.test.tsx', kind: 'renamed', added: 0, removed: 0 },
  { path: 'src/cart.ts', kind: 'modified', added: 4, removed: 0, isInConflict: true },
  { path: 'package-lock.json', kind: 'modified', added: 90_210, removed: 75_433 },
]

/**
 * The counts agree with the list above: 2 added and 1 removed, then 4 added. The second hunk of
 * the first file produces a gap between its rows, and the conflict markers are ordinary added
 * lines.
 */
const diff = `diff --git a/año.sql b/año.sql
--- a/año.sql
+++ b/año.sql
@@ -1,3 +1,4 @@
 SELECT id, name -- of the customer
-FROM customers WHERE id = 1
+FROM customers
+  JOIN orders ON orders.customer = customers.id AND orders.placed_at > '2027-01-01' AND orders.state <> 'cancelled'
 ORDER BY name
@@ -20,2 +21,2 @@
 LIMIT 10
 ;
diff --git a/src/cart.ts b/src/cart.ts
--- a/src/cart.ts
+++ b/src/cart.ts
@@ -7,1 +7,5 @@
+<<<<<<< HEAD
 const total = 1
+=======
+const total = 2
+>>>>>>> other
`

/**
 * The first two point at lines of the new text: 2 is `FROM customers` and 4 is `ORDER BY name`,
 * which matches the comment's `code`. The third names a file that is not in the list, so no line
 * can be found for it.
 */
const comments: LineComment[] = [
  { artifactId: 'a', file: 'año.sql', line: 2, summary: 'Only the open orders.', status: 'open' },
  { artifactId: 'b', file: 'año.sql', line: 4, summary: 'By date?', code: 'ORDER BY name', status: 'sent' },
  { artifactId: 'c', file: 'src/gone.ts', line: 12, summary: 'Why is this here?', status: 'open' },
]

function ForOwner({ children }: { children: ReactNode }) {
  // Keeps the surrounding circumstances and replaces the permissions alone.
  return (
    <CircumstancesContext
      value={{ ...useContext(CircumstancesContext), permissions: ['project:launch', 'project:approve'] }}
    >
      {children}
    </CircumstancesContext>
  )
}

const page = (sessionId: string, height: string) => (
  <ForOwner>
    <div className={`max-w-120 border border-border ${height}`}>
      <ChangesView sessionId={sessionId} onOpenFile={() => {}} />
    </div>
  </ForOwner>
)

/**
 * For `changed`, the answer leaves out the diff, so the reading goes on to ask `git:diff` for the
 * files it shows. For `clean`, the empty diff ends it there. The totals of the status are the sums
 * of the files: 90,216 added and 75,434 removed.
 */
export default {
  title: 'Changes',
  examples: {
    'With comments': page('changed', 'h-160'),
    'Nothing has changed': page('clean', ''),
    'How commits look': <CommitSettings />,
    'Below the composer': (
      <AppStoreProvider>
        <ForOwner>
          <div className="@container text-muted">
            <div className="flex">
              <RepositoryBar sessionId="changed" />
            </div>
          </div>
        </ForOwner>
      </AppStoreProvider>
    ),
  },
  answers: {
    'git:changedLines': ({ sessionId }) => (sessionId === 'changed' ? { files } : { files: [], diff: '' }),
    'git:diff': diff,
    'git:status': {
      branch: 'receipts',
      ahead: 0,
      behind: 0,
      added: 90_216,
      removed: 75_434,
      changedFiles: 5,
      newFiles: 0,
      clean: false,
    },
    'comment:list': ({ sessionId }) => (sessionId === 'changed' ? comments : []),
  },
} satisfies Gallery
