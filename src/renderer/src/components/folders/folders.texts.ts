/**
 * Holds two messages about the documents folder in English and Spanish, and adds their keys to the
 * shared `Texts` type.
 */
const en = {
  folder: {
    docsPathEmpty: 'Choose a folder for the documents.',
    docsPathIsFolder: 'The documents need a folder of their own.',
  },
}

const es: typeof en = {
  folder: {
    docsPathEmpty: 'Elige una carpeta para los documentos.',
    docsPathIsFolder: 'Los documentos necesitan una carpeta propia.',
  },
}

export default { en, es }

type FolderTexts = typeof en
declare module '../../i18n/index.ts' {
  interface Texts extends FolderTexts {}
}
