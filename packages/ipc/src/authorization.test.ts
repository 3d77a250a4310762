/*
 * Feeds small made-up tables to the check that guards the channel contract, then looks channels up
 * in the real table, which has passed the same check on import.
 */
import { expect, test } from 'vitest'
import { assertEveryChannelIsClassified, LOCAL, requiredPermissionFor } from './index.ts'

// The check throws at the first fault, in the order of these rows, so each table has to pass the
// steps before its own.
test.each([
  {
    fault: 'nobody decided who may use a channel',
    permissions: { 'session:list': LOCAL },
    message:
      '1 canal(es) IPC sin clasificar en la tabla de permisos: session:delete. Añádelos a CHANNEL_PERMISSIONS en packages/ipc/src/authorization (plan:#xjr-903).',
  },
  {
    fault: 'a channel is gone',
    permissions: { 'session:list': LOCAL, 'session:delete': 'project:archive', 'session:drop': LOCAL, 'a:b': LOCAL },
    message:
      'La tabla de permisos clasifica canales que ya no existen: session:drop, a:b. Bórralos de CHANNEL_PERMISSIONS en packages/ipc/src/authorization.',
  },
  {
    fault: 'no role can hold the permission',
    permissions: { 'session:list': LOCAL, 'session:delete': 'project:drop' },
    message: 'El canal "session:delete" apunta a un permiso que no existe en @loomdesk/access: "project:drop".',
  },
])('the contract does not load when $fault', ({ permissions, message }) => {
  const check = () =>
    assertEveryChannelIsClassified(['session:list', 'session:delete'], new Map(Object.entries(permissions)))
  // An Error compares the whole message, where a string would match a part.
  expect(check).toThrow(new Error(message))
})

test('an unknown channel is neither allowed nor denied', () => {
  expect(requiredPermissionFor('config:get')).toBe(LOCAL)
  // A plain object would find its inherited `toString`; the Map knows only keys that were set.
  expect(() => requiredPermissionFor('toString')).toThrow(
    'Canal IPC sin clasificar en la tabla de permisos: "toString". Añádelo a',
  )
})
