/**
 * Holds the English and Spanish texts of the export and adds their keys to the shared Texts type.
 * A count picks between the _one and _other forms, so callers name the key without its ending.
 */
const en = {
  conversationExport: {
    command: 'Export the conversation',
    complete: 'Keys, paths and permissions were left out.',
    exported: 'The conversation was exported',
    files_one: '{{count}} file is only named.',
    files_other: '{{count}} files are only named.',
    pictures_one: '{{count}} picture was left out.',
    pictures_other: '{{count}} pictures were left out.',
  },
}

/**
 * The annotation makes a key that is missing here a type error.
 */
const es: typeof en = {
  conversationExport: {
    command: 'Exportar la conversación',
    complete: 'Se omitieron claves, rutas y permisos.',
    exported: 'Se exportó la conversación',
    files_one: '{{count}} archivo solo se nombra.',
    files_other: '{{count}} archivos solo se nombran.',
    pictures_one: 'Se omitió {{count}} imagen.',
    pictures_other: 'Se omitieron {{count}} imágenes.',
  },
}

declare module '../../i18n/index.ts' {
  interface Texts extends Readonly<typeof en> {}
}

export default { en, es }
