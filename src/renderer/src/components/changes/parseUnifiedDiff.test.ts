/*
 * Holds the parser to two kinds of difficult input: content that imitates diff headers, and file
 * names that leave the `diff --git` line ambiguous.
 */
import { expect, test } from 'vitest'
import { parseUnifiedDiff } from './parseUnifiedDiff.ts'

test('Each line keeps its number, also behind lines that look like headers', () => {
  // The first part announces 4 old and 4 new lines. Two context lines count on both sides, and two
  // deletions and two additions use up the rest, so the next `@@` is a header again.
  const [first, second] = parseUnifiedDiff(`diff --git a/a.sql b/a.sql
index 422c2b7..de98044 100644
--- a/a.sql
+++ b/a.sql
@@ -1,4 +1,4 @@ SELECT
 one

--- drop this
-@@ -1 +1 @@
+++ i
+diff --git a/x b/x
@@ -10 +10,2 @@
-x
\\ No newline at end of file
+x
+y
diff --git a/new b/new
new file mode 100644
--- /dev/null
+++ b/new
@@ -0,0 +1 @@
+n
`)
  expect(first).toEqual({
    file: 'a.sql',
    additions: 4,
    deletions: 3,
    hunks: [0, 6],
    lines: [
      { type: 'context', text: 'one', oldLine: 1, newLine: 1 },
      { type: 'context', text: '', oldLine: 2, newLine: 2 },
      { type: 'del', text: '-- drop this', oldLine: 3 },
      { type: 'del', text: '@@ -1 +1 @@', oldLine: 4 },
      { type: 'add', text: '++ i', newLine: 3 },
      { type: 'add', text: 'diff --git a/x b/x', newLine: 4 },
      { type: 'del', text: 'x', oldLine: 10 },
      { type: 'add', text: 'x', newLine: 10 },
      { type: 'add', text: 'y', newLine: 11 },
    ],
  })
  expect(second).toMatchObject({ file: 'new', additions: 1, deletions: 0 })
})

// In the second case the names take 15 characters, so each is (15 - 5) / 2 = 5 long: "x b/y".
test.each([
  ['a/año.sql b/año.sql', 'año.sql'],
  ['a/x b/y b/x b/y', 'x b/y'],
  ['a/old.txt b/new name.txt', 'new name.txt'],
  [String.raw`"a/say \"hi\"\n.txt" "b/say \"hi\"\n.txt"`, 'say "hi"\n.txt'],
  [String.raw`a/a "b/a\303\261o\\"`, 'año\\'],
])('The header %s names %s', (header, file) => {
  expect(parseUnifiedDiff(`diff --git ${header}\n`)).toMatchObject([{ file }])
})
