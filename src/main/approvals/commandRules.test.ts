/*
 * Tests the verdict on shell commands, from matching a single rule up to judging a call with
 * several commands. Most tables share one small set of allow and deny rules through `judge`, and
 * the built-in bans apply on top of these. One table also runs its commands in a real bash, to
 * prove that they do start a second command. The last test covers the warnings about the rules
 * themselves.
 */
import { spawnSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { analyzeCommandRules, classifyShellCommands, matchesCommandRule } from './commandRules.ts'

const allow = ['echo', 'exit', 'git', 'ls', 'npm test*', 'printf', 'test']
/**
 * `sudo`, `mkfs` and the like are absent here, so where they are denied below, the built-in list
 * did it.
 */
const deny = ['rm -rf', 'git push', './deploy']

/**
 * The platform is fixed rather than taken from the host, so the tables give the same verdicts
 * everywhere.
 */
function judge(command: string, platform: NodeJS.Platform = 'linux') {
  return classifyShellCommands([command], { allow, deny }, platform)
}

// A rule without a star must be followed by the end, a space or an operator: after `ls`, the `o`
// of `lsof` is neither. With a star, the text before it is a plain prefix, so `git *` needs the
// space that a bare `git` lacks.
test.each([
  ['ls -la', 'ls', true],
  ['ls', 'ls', true],
  ['lsof -i', 'ls', false],
  ['ls -la /tmp', 'ls*', true],
  ['git status', 'git *', true],
  ['git', 'git *', false],
  ['gitxyz', 'git*', true],
  ['anything', ' ', false],
])('"%s" under the rule "%s": %s', (command, rule, matches) => {
  expect(matchesCommandRule(command, rule)).toBe(matches)
})

test.each([
  'ls -la && npm test --watch',
  'git commit -m "a; b | c & d > e (f) # g"',
  "git commit -m 'it costs $5 `now`' && git status",
  'echo a\\;b "\\$(ls)" $HOME',
  'ls \\\n  -la | echo "it\'s"',
  'test "$HOME" = /root || printf "%s\\n" done',
])('%s runs unasked, since each of its commands may', (command) => {
  expect(judge(command)).toBe('allow')
})

// Skipped on Windows, as each row is really run in bash.
test.skipIf(process.platform === 'win32').each([
  'echo a; second',
  'echo a\nsecond',
  'echo a & second',
  'echo a | second',
  'test a = b || second',
  'echo a && { second; }',
  'echo a; (second)',
  'echo a; x=1 second',
  'echo $(second)',
  'echo "`second`"',
  'echo "a $(second)"',
  'echo ${x:-$(second)}',
  'echo "${x:=\\$(second)}${x@P}"',
  'echo <(second)',
  'echo <<END\n$(second)\nEND',
  // Who misses the end of the quotation takes the second command for a quoted text.
  "echo \\'; second; echo \\'",
  "echo $'\\''; second #'",
  "echo #'\nsecond #'",
  'echo "\\\\"; second; echo "\\\\"',
  // Quoted, and run all the same.
  "printf -v 'a[$(second)]' x",
  "test -v 'a['\\$'(second)]'",
  'printf -v x \'\\x24(second)\'; test -v "a[$x]"',
])('%j runs a second command, which nobody has allowed', (command) => {
  // The marker goes to stderr and differs from the name `second`, so a command that merely prints
  // its own text can't pass for one that ran it.
  const shell = spawnSync('bash', ['-c', `second() { echo SECOND RAN >&2; }\n${command}`], { encoding: 'utf8' })
  expect(shell.stderr).toContain('SECOND RAN')
  expect(judge(command)).toBe('ask')
})

test.each([
  'ls > notes.md',
  'ls < notes.md',
  'echo "a',
  'ls \\',
  'PATH=. ls',
  // It runs in zsh and mksh.
  "exit 'a[$(second)]=1'",
  // Programs of these names may lie in the project.
  'ls\\ /../run',
  'ls" "/../run',
  'ls\u00a0/../run',
  'ls\r/../run',
  '',
  ' ; ',
])('%j is asked about', (command) => {
  expect(judge(command)).toBe('ask')
})

// Denial is checked before doubt: the row that redirects to `"$(log)"` must be refused, not merely
// asked about.
test.each([
  'rm -rf /tmp/x',
  'ls; rm -rf x > "$(log)"',
  'rm  -rf\tx',
  'r\\m "-rf" x',
  "'rm' -r''f x",
  'git \\\n  push',
  '(rm -rf x)',
  'echo $(rm -rf x)',
  'A="b c" rm -rf x',
  'if test -d x; then rm -rf x; fi',
  'sudo apt install x',
  'ls -la && rm -rf /',
  'rm -rf /*',
  'rm -fr "/"',
  'mkfs.ext4 /dev/sda',
  'dd if=/dev/zero of=/dev/sda',
  'shutdown -h now',
  // Other ordinary ways to say the same.
  'rm -Rf x',
  'rm --force -v x --recursive',
  'rm -rf dist /',
  'rm -rf -- /',
  'rm -rf "$HOME/"',
  'dd bs=1M if=/dev/zero of=/dev/sda',
  'git -C . push',
  '/usr/bin/sudo ls',
  '"./deploy" all',
  'env -u X A=b sudo ls',
  'timeout -s KILL 5 nice sudo ls',
  'sh -c "cd x && sudo ls"',
  'bash -ceu "cd x && sudo ls"',
  'bash -lc \'sh -c "sudo ls"\'',
  "eval 'sudo ls'",
  'ls | xargs -I {} rm -rf {}',
  'find . -name dist -exec rm -rf {} +',
])('%j is refused without asking', (command) => {
  expect(judge(command)).toBe('deny')
})

test.each([
  'rm -r dist',
  'git commit -m "feat(sudo): rm -rf /"',
  'npm run build',
  'rmdir tmp',
  'echo rm -rf /',
  'git stash push',
  'git log -n 3 push',
  'command -v sudo',
  'timeout 60 grep -r sudo src',
  'find . -print0 | xargs -0 grep reboot',
  'bash scripts/check.sh sudo',
  'rm -r ./-f',
])('%s is an everyday command', (command) => {
  // Not denied is all that counts here: `npm run build` matches no allow rule, so it is still
  // asked about.
  expect(judge(command)).not.toBe('deny')
})

// Letter case is treated in two ways. For allow rules only the command name is lowered, which lets
// `LS -la` pass, while for deny rules the whole text is, which catches `GIT  Push`. The built-in
// ban on removal needs recursion, force and a root or home folder together: `Remove-Item -Recurse
// C:\` lacks force and `ri -r -fo C:\src` names a deeper folder, so both are asked about.
test.each([
  ['LS -la && git status', 'allow'],
  ['git commit -m "a; b | c" -- C:\\src', 'allow'],
  ["git commit -m 'it''s done' ; ls 'C:\\a b'", 'allow'],
  ['git branch `\n  -d x', 'allow'],
  ['ls | Stop-Process', 'ask'],
  ['ls\rStop-Process', 'ask'],
  ['ls & git status', 'ask'],
  ['ls (Stop-Process x)', 'ask'],
  ['ls "$(Stop-Process x)"', 'ask'],
  ['ls | % { Stop-Process x }', 'ask'],
  ['ls > notes.md', 'ask'],
  ['ls `', 'ask'],
  // PowerShell ends these quotations earlier than they seem to end.
  ["ls 'a`'; Stop-Process x; ls 'b`'", 'ask'],
  ['ls "a”; Stop-Process x; ls “b"', 'ask'],
  ["ls #'\nStop-Process x #'", 'ask'],
  ["git --% ' | Stop-Process x '", 'ask'],
  ["ls @'\n'\n'@", 'ask'],
  // Where npm is a batch file, cmd runs what stands behind the sign.
  ["npm test 'a&calc'", 'ask'],
  ['npm test a`&calc', 'ask'],
  ['GIT  Push', 'deny'],
  ['ls; g`it "push"', 'deny'],
  ['& "C:\\Program Files\\Git\\git.exe" -C . push', 'deny'],
  ['pwsh -Command "rm -r -fo ~"', 'deny'],
  ['Remove-Item -Recurse -Force C:\\', 'deny'],
  ['Remove-Item -Recurse C:\\', 'ask'],
  ['ls && rm -r -fo ~', 'deny'],
  ['rm -fo -r "/"', 'deny'],
  ['ri -r -fo C:\\src', 'ask'],
  ['Start-Process pwsh -Verb RunAs', 'deny'],
  ['Start-Process pwsh', 'ask'],
  ['Set-ExecutionPolicy Bypass', 'deny'],
])('in PowerShell, %j: %s', (command, verdict) => {
  expect(judge(command, 'win32')).toBe(verdict)
})

// A denial wins wherever it stands: in the third row the first command only sets the verdict to
// `ask`, and the second then denies the whole call.
test.each([
  [['ls', 'ls -la'], 'allow'],
  [['ls', 'curl https://example.com'], 'ask'],
  [['curl https://example.com', 'ls -la && rm -rf x'], 'deny'],
  [[], 'ask'],
])('the call with the commands %j: %s', (commands, verdict) => {
  expect(classifyShellCommands(commands, { allow, deny }, 'linux')).toBe(verdict)
  expect(classifyShellCommands(commands, { allow, deny }, 'win32')).toBe(verdict)
})

test('a person is told which of their rules may not mean what they think', () => {
  // Warnings come in a fixed order: doubtful allow rules, doubtful deny rules, then
  // contradictions. Repeated rules aren't merged, so `git *` contradicts `git status` twice. The
  // blank deny rule is reported as empty but left out of the comparison.
  expect(analyzeCommandRules(['git *', 'git *', '*'], ['git status', ' '])).toEqual([
    { kind: 'duplicate', rule: 'git *' },
    { kind: 'too_broad', rule: '*' },
    { kind: 'empty', rule: ' ' },
    { kind: 'contradictory', rule: 'git *', other: 'git status' },
    { kind: 'contradictory', rule: 'git *', other: 'git status' },
    { kind: 'contradictory', rule: '*', other: 'git status' },
  ])
})
