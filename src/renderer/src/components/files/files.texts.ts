/**
 * Holds the English and Spanish texts of the files area and adds their keys to the `Texts` type of
 * the translations. The English object sets the shape: the Spanish one is checked against it, and
 * `FileTexts` is derived from it.
 */
const en = {
  files: {
    code: 'Code',
    side: 'What to show',
    files: 'Files',
    open: 'Open files',
    close: 'Close {{name}}',
    noneOpen: 'No file is open',
    noneOpenHint: 'Open one with its name in the conversation.',
    imageReadOnly: 'A picture cannot be edited here.',
    binary: 'This file is binary. It can’t be previewed or edited here.',
    tooLarge: 'This file is too large to be edited here.',
    outside: '“{{path}}” lies outside the folder of this session.',
    missing: 'There is no file “{{path}}”.',
    notFile: '“{{path}}” is not a file.',
    notInEncoding: 'The text has characters that the encoding of this file lacks.',
    conflict: '“{{path}}” has changed since you opened it.',
    gone: '“{{path}}” has been deleted since you opened it.',
  },
}

/**
 * A key that is absent here or unknown in English fails the type check. The placeholders are not
 * checked, because each text is just a string to the compiler: `{{path}}` and `{{name}}` must be
 * spelled alike in both languages.
 */
const es: typeof en = {
  files: {
    code: 'Código',
    side: 'Qué mostrar',
    files: 'Archivos',
    open: 'Archivos abiertos',
    close: 'Cerrar {{name}}',
    noneOpen: 'No hay ningún archivo abierto',
    noneOpenHint: 'Abre uno por su nombre en la conversación.',
    imageReadOnly: 'Las imágenes no se pueden editar aquí.',
    binary: 'Este archivo es binario. No se puede previsualizar ni editar aquí.',
    tooLarge: 'Este archivo es demasiado grande para editarlo aquí.',
    outside: '«{{path}}» está fuera de la carpeta de esta sesión.',
    missing: 'No existe el archivo «{{path}}».',
    notFile: '«{{path}}» no es un archivo.',
    notInEncoding: 'El texto tiene caracteres que no existen en la codificación de este archivo.',
    conflict: '«{{path}}» ha cambiado desde que lo abriste.',
    gone: '«{{path}}» se ha eliminado desde que lo abriste.',
  },
}

export default { en, es }

type FileTexts = typeof en
/**
 * Merges with the interface declared in that module, so a key added to `en` is known there without
 * another edit.
 */
declare module '../../i18n/index.ts' {
  interface Texts extends FileTexts {}
}
