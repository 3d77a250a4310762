/**
 * Gives the English and Spanish sentences for what can go wrong with a project, keyed by error
 * code. The English object doubles as the type: the Spanish one is checked against it, and the
 * module declaration at the end adds the same shape to Texts.
 */
const en = {
  project: {
    error: {
      too_many_requests: 'The account service has had too many requests. Try again in a moment.',
      offline: 'The account service cannot be reached.',
      not_deployed: 'The account service is too old for this.',
      not_found: 'This is no longer there.',
      reserved: 'Somebody else works on this plan.',
      analysis_open: 'Close the analysis of the project first.',
      checklist_item_conflict: 'Somebody has changed this task meanwhile.',
      conflict: 'Somebody has changed this meanwhile. Look at it again.',
      session_invalid: 'Your session has ended. Sign in again.',
      not_allowed: 'Your role in the organisation does not allow this.',
      server_error: 'The account service has failed. Try again.',
    },
  },
}

/**
 * A missing or additional key fails the type check here. The values count as plain strings, so a
 * sentence left in English goes unnoticed.
 */
const es: typeof en = {
  project: {
    error: {
      too_many_requests: 'El servicio de cuentas ha recibido demasiadas peticiones. Inténtalo de nuevo en un momento.',
      offline: 'No se puede conectar con el servicio de cuentas.',
      not_deployed: 'El servicio de cuentas es demasiado antiguo para esto.',
      not_found: 'Esto ya no existe.',
      reserved: 'Otra persona trabaja en este plan.',
      analysis_open: 'Cierra antes el análisis del proyecto.',
      checklist_item_conflict: 'Alguien ha cambiado esta tarea mientras tanto.',
      conflict: 'Alguien ha cambiado esto mientras tanto. Vuelve a mirarlo.',
      session_invalid: 'Tu sesión ha terminado. Inicia sesión de nuevo.',
      not_allowed: 'Tu rol en la organización no permite esto.',
      server_error: 'El servicio de cuentas ha fallado. Inténtalo de nuevo.',
    },
  },
}

export default { en, es }

/**
 * An interface can extend a named type but not a typeof expression, hence the alias.
 */
type ProjectTexts = typeof en
declare module '../../i18n/index.ts' {
  interface Texts extends ProjectTexts {}
}
