const SYSTEM_NOTE_END = '\n--- End system note ---'

/** The notes that the application writes in front of a user's message, by how they begin and end. Conversations hold them. */
const forms = {
  note: { opening: '--- System note ---\n', closing: SYSTEM_NOTE_END },
  interruptedTurn: {
    opening:
      '--- System note: the previous turn was interrupted ---\nRecover the current shared plan state before continuing. Do not assume the interrupted turn completed any item.\n',
    closing: SYSTEM_NOTE_END,
  },
  editedPlan: {
    opening:
      '--- System note: the user edited the plan ---\nThe user changed the shared plan from the UI since your last turn.\n',
    closing: SYSTEM_NOTE_END,
  },
  backgroundResults: { opening: '--- Background results ---\n', closing: '\n--- End background results ---' },
}

/** Notes of conversations from before, when the shared plan had another name. */
const formerForms = [
  {
    opening:
      '--- System note: the previous turn was interrupted ---\nRecover the current shared Diva Dudevuv state before continuing. Do not assume the interrupted turn completed any item.\n',
    closing: SYSTEM_NOTE_END,
  },
  {
    opening:
      '--- System note: the user edited the plan ---\nThe user changed the shared Diva Dudevuv plan from the UI since your last turn.\n',
    closing: SYSTEM_NOTE_END,
  },
]

export type NoteForm = keyof typeof forms

/** Writes something for the agent in such a way that people do not see it. */
export function writeInternalUserNote(text: string, form: NoteForm = 'note'): string {
  const { opening, closing } = forms[form]
  // A quoted line must not end the note: people would read the rest as their own words.
  return `${opening}${text.replaceAll(/^--- End /gm, ' $&')}${closing}\n\n`
}

/** What the person wrote. Only complete notes at the very start are taken off: a quoted one belongs to the message. */
export function stripInternalUserNotes(text: string): string {
  const note = [...Object.values(forms), ...formerForms].find(({ opening }) => text.startsWith(opening))
  const end = note ? text.indexOf(note.closing, note.opening.length) : -1
  if (!note || end === -1) return text
  const rest = text.slice(end + note.closing.length)
  if (rest.startsWith('\n\n')) return stripInternalUserNotes(rest.slice(2))
  return rest.trim() === '' ? '' : text
}
