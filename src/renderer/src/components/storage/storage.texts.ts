/**
 * Holds the storage texts in English and Spanish and adds their keys to the program's text type.
 * The English object sets the shape, the Spanish one has to match it, and the declaration at the
 * end lets the keys be checked where they are used. Keys that end in _one and _other are forms of
 * one text: the code asks for storage.deleted with a count, and a count of 3 gives "3 sessions
 * were deleted". Names in double braces are filled with the values passed along, so renaming one
 * means changing its callers too.
 */
const en = {
  storage: {
    title: 'Space that sessions take',
    command: 'Free space on the disk',
    hint: 'Conversations are kept whole until you delete them here or in the list of sessions.',
    none: 'No session has anything on the disk.',
    worked: 'agents worked {{time}}',
    workedLonger: 'agents worked more than {{time}}',
    archived: 'archived',
    orphan: 'deleted, but its files are still here',
    unnamed: 'Left by a deleted session',
    delete: 'Delete',
    deleteChosen_one: 'Delete {{count}} session ({{size}})',
    deleteChosen_other: 'Delete {{count}} sessions ({{size}})',
    deleting: 'Deleting…',
    confirm_one: 'Delete this session?',
    confirm_other: 'Delete {{count}} sessions?',
    confirmHint:
      'Conversations are deleted for good, which frees {{size}}. The files that agents changed in your folders stay as they are.',
    workEnds_one: '{{count}} of them is still at work and stops.',
    workEnds_other: '{{count}} of them are still at work and stop.',
    confirmed_one: 'Delete the session',
    confirmed_other: 'Delete {{count}} sessions',
    done: 'Deleted',
    pending: 'Not gone yet',
    kept: 'Not deleted',
    deleted_one: '{{count}} session was deleted, which freed {{size}}.',
    deleted_other: '{{count}} sessions were deleted, which freed {{size}}.',
    sessionPending: '“{{title}}” was deleted, but something of it is left. The next start removes it.',
    sessionKept: '“{{title}}” was not deleted.',
  },
}

/**
 * The type makes a missing or an extra key an error at compile time. It sees plain strings,
 * however, so a placeholder that is misspelt or left out in a translation goes unnoticed: the
 * names in braces must be kept as they are in English.
 */
const es: typeof en = {
  storage: {
    title: 'Espacio que ocupan las sesiones',
    command: 'Liberar espacio en el disco',
    hint: 'Las conversaciones se conservan enteras hasta que las elimines aquí o en la lista de sesiones.',
    none: 'Ninguna sesión ocupa espacio en el disco.',
    worked: 'los agentes trabajaron {{time}}',
    workedLonger: 'los agentes trabajaron más de {{time}}',
    archived: 'archivada',
    orphan: 'eliminada, pero sus archivos siguen aquí',
    unnamed: 'Restos de una sesión eliminada',
    delete: 'Eliminar',
    deleteChosen_one: 'Eliminar {{count}} sesión ({{size}})',
    deleteChosen_other: 'Eliminar {{count}} sesiones ({{size}})',
    deleting: 'Eliminando…',
    confirm_one: '¿Eliminar esta sesión?',
    confirm_other: '¿Eliminar {{count}} sesiones?',
    confirmHint:
      'Las conversaciones se eliminan para siempre, lo que libera {{size}}. Los archivos que los agentes cambiaron en tus carpetas se quedan como están.',
    workEnds_one: '{{count}} de ellas sigue trabajando y se detiene.',
    workEnds_other: '{{count}} de ellas siguen trabajando y se detienen.',
    confirmed_one: 'Eliminar la sesión',
    confirmed_other: 'Eliminar {{count}} sesiones',
    done: 'Eliminada',
    pending: 'Aún queda algo',
    kept: 'No eliminada',
    deleted_one: 'Se ha eliminado {{count}} sesión, lo que ha liberado {{size}}.',
    deleted_other: 'Se han eliminado {{count}} sesiones, lo que ha liberado {{size}}.',
    sessionPending: '«{{title}}» se ha eliminado, pero queda algo de ella. Desaparecerá en el próximo inicio.',
    sessionKept: '«{{title}}» no se ha eliminado.',
  },
}

export default { en, es }

/**
 * The alias is needed because an interface cannot extend a typeof expression directly.
 */
type StorageTexts = typeof en
declare module '../../i18n/index.ts' {
  // Merges with the interface of the same name in that module. The body stays empty, since all
  // keys are inherited.
  interface Texts extends StorageTexts {}
}
