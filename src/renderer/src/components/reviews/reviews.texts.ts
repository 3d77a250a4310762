/**
 * Holds the texts for starting a review, in English and Spanish, and merges their keys into the
 * shared `Texts` type. Several of them tell the person what to do next, such as naming the subject
 * behind the command.
 */
const en = {
  review: {
    opening: 'Review: {{subject}}',
    failed: 'The review has not begun',
    scopeRequired: 'Without git, nobody knows what has changed. Write behind the command what to review.',
    noChanges: 'There are no changes to review. Write behind the command what to review.',
    modelRequired: 'Choose a model for this session first.',
    agentsDisabled:
      'The model of this session may not start other agents. Choose another one, or allow it in its settings.',
  },
}

/**
 * The English type makes a missing key an error; `{{subject}}` has to keep its name.
 */
const es: typeof en = {
  review: {
    opening: 'Revisión: {{subject}}',
    failed: 'La revisión no ha empezado',
    scopeRequired: 'Sin git no se sabe qué ha cambiado. Escribe detrás del comando qué hay que revisar.',
    noChanges: 'No hay cambios que revisar. Escribe detrás del comando qué hay que revisar.',
    modelRequired: 'Elige primero un modelo para esta sesión.',
    agentsDisabled: 'El modelo de esta sesión no puede iniciar otros agentes. Elige otro, o permítelo en sus ajustes.',
  },
}

type ReviewTexts = typeof en

export default { en, es }

declare module '../../i18n/index.ts' {
  interface Texts extends ReviewTexts {}
}
