/**
 * Holds the editor's words in English and Spanish. The English object sets the shape for the other
 * language and for the keys added to the Texts interface. The "$" has to stay in a translation,
 * since CodeMirror puts the number in its place.
 */
const en = {
  editor: {
    find: 'Find',
    replace: 'Replace with',
    next: 'Next',
    previous: 'Previous',
    all: 'Select all',
    matchCase: 'Match case',
    regexp: 'Regular expression',
    byWord: 'Whole words',
    replaceNext: 'Replace',
    replaceAll: 'Replace all',
    goToLine: 'Go to line',
    go: 'Go',
    currentMatch: 'current match',
    onLine: 'on line',
    replacedOnLine: 'Replaced on line $',
    replacedMatches: 'Replaced $ matches',
    selectionDeleted: 'Selection deleted',
    controlCharacter: 'Control character',
  },
}

/**
 * Typed by the English object, so a key that is left out here fails the type check.
 */
const es: typeof en = {
  editor: {
    find: 'Buscar',
    replace: 'Reemplazar por',
    next: 'Siguiente',
    previous: 'Anterior',
    all: 'Seleccionar todo',
    matchCase: 'Mayúsculas y minúsculas',
    regexp: 'Expresión regular',
    byWord: 'Palabras completas',
    replaceNext: 'Reemplazar',
    replaceAll: 'Reemplazar todo',
    goToLine: 'Ir a la línea',
    go: 'Ir',
    currentMatch: 'coincidencia actual',
    onLine: 'en la línea',
    replacedOnLine: 'Reemplazado en la línea $',
    replacedMatches: '$ coincidencias reemplazadas',
    selectionDeleted: 'Selección eliminada',
    controlCharacter: 'Carácter de control',
  },
}

export default { en, es }

type EditorTexts = typeof en
/**
 * Merges into the interface that the i18n module declares, and adds nothing at run time.
 */
declare module '../../i18n/index.ts' {
  interface Texts extends EditorTexts {}
}
