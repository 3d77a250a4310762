/**
 * Holds the English and Spanish texts for a damaged board; the type of es makes it have the same
 * keys as en.
 */
const en = {
  flowboardFailure: {
    damaged: 'The file of this board is damaged. What it held is kept in {{path}}',
  },
}

const es: typeof en = {
  flowboardFailure: {
    damaged: 'El archivo de este tablero está dañado. Lo que contenía se conserva en {{path}}',
  },
}

export default { en, es }

type FlowboardTexts = typeof en

declare module '../../i18n/index.ts' {
  interface Texts extends FlowboardTexts {}
}
