/**
 * Holds the document texts in English and Spanish; the English object sets the shape that the
 * Spanish one and the shared Texts type follow.
 */
const en = {
  documents: {
    name: 'Documents',
    allCells: 'All cells',
    sheets: 'Sheets',
    newRow: 'New row',
    firstRows: 'The first {{shown}} of {{count}} rows',
  },
}

const es: typeof en = {
  documents: {
    name: 'Documentos',
    allCells: 'Todas las celdas',
    sheets: 'Hojas',
    newRow: 'Nueva fila',
    firstRows: 'Las primeras {{shown}} de {{count}} filas',
  },
}

export default { en, es }

type DocumentTexts = typeof en
declare module '../../i18n/index.ts' {
  interface Texts extends DocumentTexts {}
}
