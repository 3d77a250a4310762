/*
 * Tests that a translation key and its parameters can be read back out of an error's message, and
 * that malformed parameters throw.
 */
import { expect, test } from 'vitest'
import { localizedError, parseLocalizedError } from './index.ts'

test('a translation survives the way to the interface, whatever its parameters hold', () => {
  // The "⟧" would end the mark early; it travels as an escape that `JSON.parse` turns back.
  const params = { count: 2, name: 'a ⟧ b "c"' }
  const { message } = localizedError('Two sessions are open.', 'session.still-open', params)
  expect(message).toContain('Two sessions are open.')
  expect(parseLocalizedError(`Error invoking remote method 'session:handOff': Error: ${message}`)).toEqual({
    key: 'session.still-open',
    params,
  })
  expect(parseLocalizedError(localizedError('Closed.', 'session.closed').message)).toEqual({ key: 'session.closed' })
  expect(parseLocalizedError('boom')).toBeUndefined()
})

// Each is valid JSON, so parsing succeeds and the check of the shape has to refuse it.
test.each(['null', '[1]', '3'])('parameters that are not an object are refused: %s', (params) => {
  expect(() => parseLocalizedError(`Closed. ⟦i18n:session.closed ${params}⟧`)).toThrow(
    new Error('Localized error "session.closed" carries malformed parameters'),
  )
})
