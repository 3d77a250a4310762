/** Stand around what background jobs report at the start of a user's message. */
export const BACKGROUND_RESULTS_HEADER = '--- Background results ---'
export const BACKGROUND_RESULTS_FOOTER = '--- End background results ---'

const SYSTEM_NOTE_START = '--- System note ---\n'
const SYSTEM_NOTE_END = '\n--- End system note ---'

/** The notes that the application writes in front of a user's message, by how they begin and end. */
const notes = [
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
  { opening: SYSTEM_NOTE_START, closing: SYSTEM_NOTE_END },
  { opening: `${BACKGROUND_RESULTS_HEADER}\n`, closing: `\n${BACKGROUND_RESULTS_FOOTER}` },
]

/** Writes something for the agent in such a way that people do not see it. What has such a form already is left as it is. */
export function writeInternalUserNote(text: string): string {
  return stripInternalUserNotes(text) === '' ? text : `${SYSTEM_NOTE_START}${text}${SYSTEM_NOTE_END}\n\n`
}

/** What the person wrote. Only complete notes at the very start are taken off: a quoted one belongs to the message. */
export function stripInternalUserNotes(text: string): string {
  const note = notes.find(({ opening }) => text.startsWith(opening))
  const end = note ? text.indexOf(note.closing, note.opening.length) : -1
  if (!note || end === -1) return text
  const rest = text.slice(end + note.closing.length)
  if (rest.startsWith('\n\n')) return stripInternalUserNotes(rest.slice(2))
  return rest.trim() === '' ? '' : text
}
