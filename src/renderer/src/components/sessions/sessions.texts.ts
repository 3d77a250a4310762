/**
 * Holds the English and Spanish wording for files that could not be attached again and for the
 * reasons why a session refuses a request. The English object sets the shape: the Spanish one is
 * typed by it, and the app's `Texts` interface is extended with it. Names in double braces are
 * places for values and must be spelled alike in both languages.
 */
const en = {
  sentPrompt: { filesMissing: 'The files of this message could not be attached again' },
  /** Why a session does not do what was asked of it. */
  sessionRefusal: {
    stillWorking: 'The session is still at work.',
    archived: 'This session is archived. Restore it first.',
    beingDeleted: 'This session is being deleted.',
    chooseModel: 'Choose a model for this session first.',
    compactionCancelled: 'The conversation was not summed up, because the session was stopped.',
    elsewhere: 'This session works on another machine ({{machine}}), whose files cannot be reached from here.',
    lostTools:
      'Tools that this session had loaded are gone or have changed: {{tools}}. Send your message again to go on without them.',
    messageGone: 'This message is no longer there.',
    noModels: 'There is no model yet. Add a model provider first.',
    nothingOlder:
      'Your last question and what came after it are too long by themselves. Choose a model that takes more, or begin a new session.',
    notReady: 'LoomDesk could not read its sessions. ({{detail}})',
    ownedElsewhere: 'This session is at work in another LoomDesk process. Wait for it, or stop it.',
    projectBeingDeleted: 'This project is being deleted. Delete it again to finish that.',
    projectDeleted: 'This project was deleted.',
    promptChanged: 'This message was changed on another device.',
    promptGone: 'The agent has this message already.',
    spendLimit: 'This session has reached its spending limit of ${{limit}}. Raise the limit to go on.',
    stopped: 'The session was stopped before its agent got the message.',
    unknown: 'This session no longer exists.',
    unknownModel: 'The model “{{modelId}}” is no longer available. Choose another one.',
    working: 'The agent is working. Its conversation can be summed up after the turn.',
  },
}

/**
 * The annotation makes a missing or an extra key a compile error. It does not look into the
 * strings, which are plain `string` in the type of `en`, so a dropped or misspelled placeholder
 * still compiles. The dollar sign is ordinary text and follows the language: a limit of 5 reads `5
 * $` here and `$5` in English.
 */
const es: typeof en = {
  sentPrompt: { filesMissing: 'No se han podido adjuntar de nuevo los archivos de este mensaje' },
  sessionRefusal: {
    stillWorking: 'La sesión sigue trabajando.',
    archived: 'Esta sesión está archivada. Restáurala primero.',
    beingDeleted: 'Esta sesión se está eliminando.',
    chooseModel: 'Elige primero un modelo para esta sesión.',
    compactionCancelled: 'La conversación no se ha resumido, porque la sesión se detuvo.',
    elsewhere: 'Esta sesión trabaja en otra máquina ({{machine}}), a cuyos archivos no se llega desde aquí.',
    lostTools:
      'Faltan o han cambiado herramientas que esta sesión había cargado: {{tools}}. Envía otra vez tu mensaje para seguir sin ellas.',
    messageGone: 'Este mensaje ya no está.',
    noModels: 'Todavía no hay ningún modelo. Añade primero un proveedor de modelos.',
    nothingOlder:
      'Tu última pregunta y lo que la sigue son demasiado largos por sí solos. Elige un modelo que admita más o empieza una sesión nueva.',
    notReady: 'LoomDesk no ha podido leer sus sesiones. ({{detail}})',
    ownedElsewhere: 'Esta sesión trabaja en otro proceso de LoomDesk. Espera a que termine o detenla.',
    projectBeingDeleted: 'Este proyecto se está eliminando. Elimínalo otra vez para terminar.',
    projectDeleted: 'Este proyecto se eliminó.',
    promptChanged: 'Este mensaje se ha cambiado en otro dispositivo.',
    promptGone: 'El agente ya tiene este mensaje.',
    spendLimit: 'Esta sesión ha llegado a su límite de gasto de {{limit}} $. Sube el límite para continuar.',
    stopped: 'La sesión se detuvo antes de que su agente recibiera el mensaje.',
    unknown: 'Esta sesión ya no existe.',
    unknownModel: 'El modelo «{{modelId}}» ya no está disponible. Elige otro.',
    working: 'El agente está trabajando. Su conversación se puede resumir después del turno.',
  },
}

/**
 * The languages are keyed by their codes. The export also makes the file a module, which the
 * augmentation below needs in order to extend the other module's types.
 */
export default { en, es }

/**
 * An interface can extend a named type but not a bare `typeof` expression, so the shape gets a
 * name first.
 */
type SessionTexts = typeof en
declare module '../../i18n/index.ts' {
  // Merges these keys into `Texts` for the type checker and adds nothing at run time. The body
  // stays empty because a new key in `en` arrives through `SessionTexts`. A key that another
  // extension of `Texts` declares with a different type is a compile error.
  interface Texts extends SessionTexts {}
}
