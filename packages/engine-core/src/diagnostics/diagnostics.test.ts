import { symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { type DiagnosticScope, LspDiagnosticsRegistry } from './index.ts'

let scope: DiagnosticScope

beforeEach(() => {
  scope = { sessionId: 's', workspacePath: useFolder(), serverId: 'ts' }
})

const at = (line: number) => ({ start: { line, character: 5 }, end: { line: line + 1, character: 1 } })
const wrong = (message: string, line = 2, severity = 1) => ({ message, severity, code: 7, range: at(line) })

test('a diagnostic is delivered once, also when it moves, and anew when it says something else', () => {
  const registry = new LspDiagnosticsRegistry()
  const listPending = () => registry.query(scope).filter(({ state }) => state === 'pending')
  const { changes } = registry.publish(scope, 'a.ts', [wrong('one'), wrong('two', 9)])
  expect(changes[0]).toMatchObject({ severity: 'error', code: '7', range: { start: 2_000_005, length: 999_996 } })
  const ids = changes.map(({ recordId }) => recordId)
  expect(registry.markDelivered({ ...scope, serverId: 'other' }, ids)).toEqual([])
  expect(registry.markDelivered(scope, [...ids, ...ids])).toHaveLength(2)
  expect(registry.markDelivered(scope, ids)).toEqual([])

  registry.publish(scope, 'a.ts', [wrong('one', 4), wrong('three', 9)])
  expect(listPending().map(({ message }) => message)).toEqual(['three'])
  const { active, history, revision } = registry.snapshot(scope)
  expect([active.length, history.length, revision]).toEqual([2, 3, 4])
  expect(history.find(({ message }) => message === 'two')).toMatchObject({ state: 'resolved' })
})

test('a file that is closed and a server that starts anew take theirs with them, and a session all', () => {
  const registry = new LspDiagnosticsRegistry()
  for (const file of ['a.ts', 'b.ts']) registry.publish(scope, file, [wrong(file)])
  expect(registry.closeDocument(scope, 'a.ts').resolutions).toMatchObject([
    { message: 'a.ts', reason: 'document_closed' },
  ])
  expect(registry.restartServer(scope).resolutions).toMatchObject([{ message: 'b.ts', reason: 'server_restarted' }])
  expect(registry.query(scope, { includeHistory: true })).toHaveLength(2)
  registry.removeSession('s')
  expect(registry.snapshot(scope)).toMatchObject({ revision: 0, history: [] })
})

test('beyond the limits, errors stay the longest', () => {
  const registry = new LspDiagnosticsRegistry({ maxDiagnosticsPerFile: 3, maxDiagnosticsPerSession: 1 })
  const found = [wrong('warning', 1, 2), wrong('error', 2), wrong('hint', 3, 4), wrong('more', 4)]
  const { superseded, dropped } = registry.publish(scope, 'a.ts', found)
  expect(superseded.map(({ message }) => message)).toEqual(['hint', 'warning'])
  expect([dropped, registry.query(scope)]).toEqual([1, [expect.objectContaining({ message: 'error' })]])
})

test('a file has one address, and none outside of its workspace', () => {
  const registry = new LspDiagnosticsRegistry()
  const { workspacePath } = scope
  writeFileSync(join(workspacePath, 'a.ts'), '')
  symlinkSync('a.ts', join(workspacePath, 'link.ts'))
  registry.publish(scope, pathToFileURL(join(workspacePath, 'link.ts')).href, [wrong('one')])
  registry.publish(scope, 'untitled:1', [wrong('two')])
  expect(registry.query(scope, { uri: 'a.ts' })).toHaveLength(1)
  expect(registry.query(scope, { uri: 'untitled:1' })).toHaveLength(1)
  expect(registry.query(scope, { uri: '../b.ts' })).toEqual([])
  expect(() => registry.publish(scope, '../b.ts', [])).toThrow('outside the session workspace')
  expect(() => registry.query({ ...scope, serverId: '' })).toThrow('are required')
})
