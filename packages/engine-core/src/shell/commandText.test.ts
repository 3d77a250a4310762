import { expect, test } from 'vitest'
import { coalesceAdjacentStringHeredocs, formatRunCommandQuery, shellIsUnverifiable } from './index.ts'

const structured = { command: 'ls', args: [] }

test.each([
  ['its lines and its end', ['ls', 'cat <<EOF', 'a', ' EOF ', 'pwd'], ['ls', 'cat <<EOF\na\nEOF', 'pwd']],
  ['a quoted end', ["cat <<-'THE END'", 'a', 'THE END'], ["cat <<-'THE END'\na\nTHE END"]],
  ['no end', ['cat <<EOF', 'a'], ['cat <<EOF', 'a']],
  ['everything in place', ['cat <<EOF\na\nEOF', 'b', 'EOF'], ['cat <<EOF\na\nEOF', 'b', 'EOF']],
  ['only a here-string', ['cat <<<EOF', 'EOF'], ['cat <<<EOF', 'EOF']],
  ['another command inside', ['cat <<EOF', structured, 'EOF'], ['cat <<EOF', structured, 'EOF']],
])('a here-document with %s becomes the commands that were meant', (_, commands, joined) => {
  expect(coalesceAdjacentStringHeredocs(commands)).toEqual(joined)
})

test.each([
  'ls -l',
  "grep 'a > b' file",
  'echo "a > b # c"',
  'echo a#b \\> \\"',
  "echo 'a' && echo \"it's\"",
  'echo "\\$(ls)"',
  'ls "${HOME}" $PWD/[ab]* \\\n  -l',
])('%s says what it does', (command) => {
  expect(shellIsUnverifiable(command)).toBe(false)
})

test.each([
  '',
  'echo `ls`',
  'echo $(ls)',
  'echo "$(ls)"',
  'ls > file',
  'cat < file',
  'echo "a',
  // The shell sees the end of the quotation elsewhere than a careless reader.
  "echo \\' ; rm -rf . ; echo \\' > x",
  "echo $'\\'' ; rm -rf . #'",
  "echo #'\nrm -rf .\n#'",
  "echo \\\n#'\nrm -rf .\n#'",
  // The shell itself runs more than the one command, each in its own way.
  'ls =(rm -rf .)',
  "ls *(e:'rm -rf .':)",
  "echo $x['$(rm -rf .)']",
  'echo "${x:=\\$(rm -rf .)}${x@P}"',
  'echo "$\\\n(rm -rf .)"',
  'echo "\\\u0001\\$(rm -rf .)"',
  'ls 中\\; rm -rf .',
])('%j has to be asked about', (command) => {
  expect(shellIsUnverifiable(command)).toBe(true)
})

test('a program is shown with its arguments as they are told apart', () => {
  const args = ['commit', '-m', 'a "b" c', '']
  expect(formatRunCommandQuery({ command: 'git', args })).toBe('git commit -m "a \\"b\\" c" ""')
  expect(formatRunCommandQuery({ command: 'ls /../run', args: ['a;ls'] })).toBe('"ls /../run" "a;ls"')
})
