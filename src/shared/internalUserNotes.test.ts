/*
 * Checks what is left of a message once the notes at its start are taken off. Some notes are
 * spelled out in full and others come from writeInternalUserNote, so writing and stripping are
 * also held against each other.
 */
import { expect, test } from 'vitest'
import { stripInternalUserNotes, writeInternalUserNote } from './internalUserNotes.ts'

const results = '--- Background results ---\nBuild done.\n--- End background results ---\n\n'
/**
 * writeInternalUserNote has no form with this opening, so the text is spelled out; stripping knows
 * it from its list of former forms.
 */
const interrupted =
  '--- System note: the previous turn was interrupted ---\nRecover the current shared Diva Dudevuv state before continuing. Do not assume the interrupted turn completed any item.\nPlan is empty (revision 0).\n--- End system note ---\n\n'
const edited =
  '--- System note: the user edited the plan ---\nThe user changed the shared Diva Dudevuv plan from the UI since your last turn.\nPlan is empty (revision 0).\n--- End system note ---\n\n'

// A row that expects its own message back shows where stripping must stop. In the note that quotes
// one, the inner closing lines are indented on writing, so the outer one is found first.
test.each([
  ['one note', `${results}Go on`, 'Go on'],
  ['notes of several kinds', `${interrupted}${results}${results}${interrupted}Go on`, 'Go on'],
  ['notes from before the plan was renamed', `${edited}${interrupted}Go on`, 'Go on'],
  ['nothing but a note', results, ''],
  ['nothing but a note whose end was trimmed', results.trimEnd(), ''],
  ['a quoted note', `See: ${results}`, `See: ${results}`],
  ['a note without its end', '--- Background results ---\nBuild', '--- Background results ---\nBuild'],
  ['text right behind a note', `${results.trimEnd()} really?`, `${results.trimEnd()} really?`],
  ['what the application says', `${writeInternalUserNote('All green.')}Go on`, 'Go on'],
  ['a note that quotes one', `${writeInternalUserNote(interrupted + results, 'editedPlan')}Go on`, 'Go on'],
  ['no note', 'Go on\n\n', 'Go on\n\n'],
])('A person sees of a message with %s what somebody wrote', (_, message, shown) => {
  expect(stripInternalUserNotes(message)).toBe(shown)
})
