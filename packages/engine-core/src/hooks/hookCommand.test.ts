import { expect, test } from 'vitest'
import { inferHookCommand } from './hookCommand.ts'
import { mergeHookControls, parseHookControl, parseStdout } from './hookControl.ts'
import { sanitizeHookLog } from './hookLog.ts'

test.each<[file: string, text: string, command: string, onWindows: string]>([
  ['a.py', '#!/usr/bin/env python3\nprint()', 'python3', 'py -3'],
  ['a', '#!/bin/zsh -f\r\n', 'zsh -f', 'zsh -f'],
  ['a.sh', '#!/opt/Ruby/bin/ruby -w', '/opt/Ruby/bin/ruby -w', '/opt/Ruby/bin/ruby -w'],
  ['a.js', '#!/usr/bin/env -S deno run', '/usr/bin/env -S deno run', '/usr/bin/env -S deno run'],
  ['a.PY', '', 'python3', 'py -3'],
  ['a.mts', '# nothing', 'bun run', 'bun run'],
  ['a.zsh', '#!', 'bash', 'bash'],
  ['a', 'echo', 'bash', 'bash'],
])('the hook %s that begins with %j runs with "%s"', (file, text, command, onWindows) => {
  expect(inferHookCommand(file, text, 'linux')).toEqual([...command.split(' '), file])
  expect(inferHookCommand(file, text, 'win32')).toEqual([...onWindows.split(' '), file])
})

const control = (json: string) => `HOOK_CONTROL\t${json}`

test.each<[output: string, answer: unknown]>([
  [`log\n${control('{"cancel":true}')}\n  ${control('{"review":true} ')}`, { review: true }],
  [`${control('{"cancel":true}')}\n${control('{')}`, undefined],
  ['{"contextModification":"a","overrideInput":null,"appendMessages":"b"}', { context: 'a', overrideInput: null }],
  ['done', undefined],
  [' \n', undefined],
])('of the output %j, the last control counts', (output, answer) => {
  expect(parseHookControl(parseStdout(output).parsedJson)).toEqual(answer)
})

test('of several hooks, each can refuse, and the last one decides about the input', () => {
  const first = { cancel: true, context: 'a', overrideInput: 1, appendMessages: [1] }
  const second = { cancel: false, context: 'b', overrideInput: null, appendMessages: [2] }
  const merged = { cancel: true, context: 'a\nb', overrideInput: null, appendMessages: [1, 2] }
  expect(mergeHookControls(first, second)).toEqual(merged)
})

test('no secret that a hook prints is kept', () => {
  const said = 'Authorization: Bearer x1, token: x2, apiKey="x 3" at https://ana:x4@host/ with password=x5'
  expect(sanitizeHookLog(said)).not.toMatch(/x ?\d/)
  expect(sanitizeHookLog(said)).toContain('host/ with password=[REDACTED]')
})
