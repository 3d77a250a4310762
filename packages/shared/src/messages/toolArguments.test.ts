/*
 * Checks how the argument text of a tool call becomes its input, and what is reported when it
 * cannot.
 */
import { expect, test } from 'vitest'
import { parseToolInput } from './index.ts'

// Any valid JSON passes, even the bare number 42, and blank text means no arguments.
test.each([
  ['{"path":"a"}', { path: 'a' }],
  ['42', 42],
  [' \n', {}],
])('arguments %j are read', (inputText, input) => {
  expect(parseToolInput({ toolCallId: 'call', inputText })).toMatchObject({ input })
  expect(parseToolInput({ toolCallId: 'call', inputText })).not.toHaveProperty('parseError')
})

// Without the parsed value, the empty text would give a new empty object.
test('arguments that came already parsed are taken as they are', () => {
  const inputValue = { path: 'a' }
  expect(parseToolInput({ toolCallId: 'call', inputText: '', inputValue }).input).toBe(inputValue)
})

// The first character decides the advice: "abc" opens neither object nor list, while the second
// text does but breaks off.
test.each([
  ['abc', 'Tool call arguments must be encoded as a JSON object or array.'],
  ['{"path": "a', expect.stringContaining('Tool call arguments could not be parsed as JSON.')],
])('a call with the arguments %j is not run, and the model learns why', (inputText, error: string) => {
  const parsed = parseToolInput({ toolCallId: 'call', toolName: 'read', inputText })
  expect(parsed).toMatchObject({
    input: {},
    reason: 'invalid_arguments',
    parseError: expect.stringMatching(/^Tool call read emitted invalid JSON arguments: Tool call arguments /),
    invalidInput: { rawArguments: inputText, parseError: error },
  })
})
