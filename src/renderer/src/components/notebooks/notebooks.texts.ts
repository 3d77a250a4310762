/**
 * Holds the notebook texts in English and Spanish, and adds their keys to the Texts type.
 */
const en = {
  notebooks: {
    action: 'Working on a notebook',
    questionRead: 'Read the notebook {{target}}?',
    questionChange: 'Change a cell of {{target}}?',
    questionAdd: 'Add a cell to {{target}}?',
    done: 'worked on a notebook',
  },
}

/**
 * Typed after the English texts, so a key that is missing or misspelt here does not compile.
 */
const es: typeof en = {
  notebooks: {
    action: 'Trabajando en un cuaderno',
    questionRead: '¿Leer el cuaderno {{target}}?',
    questionChange: '¿Cambiar una celda de {{target}}?',
    questionAdd: '¿Añadir una celda a {{target}}?',
    done: 'trabajó en un cuaderno',
  },
}

export default { en, es }

type NotebookTexts = typeof en
declare module '../../i18n/index.ts' {
  interface Texts extends NotebookTexts {}
}
