/**
 * Gives the chat search its English and Spanish texts; the shape of the English ones is the rule
 * for both.
 */
const en = {
  chatSearch: {
    all: 'All matches',
    close: 'Stay here',
    command: 'Search this conversation',
    failed: 'Could not search this transcript.',
    field: 'Search this transcript…',
    next: 'Next match',
    none: 'No matches.',
    place: '{{place}} of {{count}}',
    previous: 'Previous match',
  },
}

/**
 * Typed by the English object, so a key missing here fails the type check.
 */
const es: typeof en = {
  chatSearch: {
    all: 'Todas las coincidencias',
    close: 'Quedarse aquí',
    command: 'Buscar en esta conversación',
    failed: 'No se pudo buscar en esta transcripción.',
    field: 'Buscar en esta transcripción…',
    next: 'Coincidencia siguiente',
    none: 'Sin coincidencias.',
    place: '{{place}} de {{count}}',
    previous: 'Coincidencia anterior',
  },
}

/**
 * Merges these keys into the shared Texts type.
 */
declare module '../../i18n/index.ts' {
  interface Texts extends Readonly<typeof en> {}
}

export default { en, es }
