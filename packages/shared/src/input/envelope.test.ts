/*
 * Checks the tagged form in which prompts are stored, for its two readers: normalizeUserInput
 * gives what the model gets, formatDisplayUserInput what a person sees. Some stored forms come
 * from formatModePrompt, others are written out by hand to cover commands, missing ends and tags
 * that only look alike.
 */
import { expect, test } from 'vitest'
import {
  formatDisplayUserInput,
  formatModePrompt,
  normalizeUserInput,
  parseUserCommandEnvelope,
  removeTagElements,
} from './index.ts'

test('the model reads a marked prompt with its mode instruction, a person only what was typed', () => {
  const stored = formatModePrompt('Rename the <b>flag</b>', 'plan')

  expect(normalizeUserInput(stored)).toMatch(/^Rename the <b>flag<\/b>\n<mode_notice>Plan mode.*<\/mode_notice>$/)
  expect(formatDisplayUserInput(stored)).toBe('Rename the <b>flag</b>')
  // The first line alone yields no notice, so the instruction is stored after the line break and
  // not derived from the mode on reading.
  expect(normalizeUserInput(stored.split('\n')[0])).toBe('Rename the <b>flag</b>')
})

test.each([
  'What does <user_input> do?',
  'What does </user_input> do?',
  '<user_input>Hello</user_input>',
  'Why <mode_notice>Plan mode</mode_notice>?',
  '<user_command>the diff</user_command>',
])('%j is what a person wrote, for people and for the model', (prompt) => {
  // A bare tag without attributes counts as typed text. Once such a prompt is wrapped, its own
  // tags, even a closing one, must not be mistaken for those of the envelope.
  expect(normalizeUserInput(prompt)).toBe(prompt)
  const stored = formatModePrompt(prompt, 'act')
  expect(formatDisplayUserInput(stored)).toBe(prompt)
  expect(normalizeUserInput(stored).startsWith(`${prompt}\n`)).toBe(true)
})

test.each([
  ['blank input', ' \n', ''],
  ['no input', undefined, ''],
  ['an envelope without its end', '<user_input mode="act">half', 'half'],
  ['another tag that begins alike', '<user_inputs>x</user_inputs>', '<user_inputs>x</user_inputs>'],
  ['a command', '<user_command slash="Review">the diff</user_command>', '/Review the diff'],
  ['a command that was cut off', '<user_command slash="Review">the diff', 'the diff'],
  ['a tag in a question', 'Why <user_command slash="a">?', 'Why <user_command slash="a">?'],
  ['a command without text', '<user_command slash="Review"></user_command>', '/Review'],
  [
    'a squad',
    '<user_command slash="SQUAD">SPAWN a squad of agents for the following task: ship it</user_command>',
    '/squad ship it',
  ],
  [
    'a squad without a task',
    '<user_command slash="squad">Spawn a squad of agents for the following task:</user_command>',
    '/squad',
  ],
])('%s is shown to a person as %j', (_, stored, shown) => {
  // A command needs its end to be shown with its slash; cut off, only its text is left. For a
  // squad the fixed sentence before the task is dropped, whatever its case, so that the person
  // sees the short command.
  expect(formatDisplayUserInput(stored)).toBe(shown)
})

test('a command is read with its name and its text', () => {
  const stored = '<user_input mode="act"><user_command slash="review"> the diff </user_command></user_input>'
  // The command is found inside the outer envelope, and the spaces around its text are trimmed.
  // One with an empty name is no command.
  expect(parseUserCommandEnvelope(stored)).toEqual({ slash: 'review', content: 'the diff' })
  expect(parseUserCommandEnvelope('<user_command slash="">x</user_command>')).toBeUndefined()
})

test('elements are removed with their content, an element without its end stays', () => {
  expect(removeTagElements('a<n>1</n>b<n>2</n>c<n>3', 'n')).toBe('abc<n>3')
  // Only the bare opening tag matches, so an element with attributes stays whole.
  expect(removeTagElements('<n x="1">1</n>', 'n')).toBe('<n x="1">1</n>')
})
