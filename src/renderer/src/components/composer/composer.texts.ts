/**
 * Holds the English and Spanish words for the message field, the new session, drafts and the first
 * steps, and adds their shape to the app's text type. Components ask for a text by its path, such
 * as 'composer.model', and pass values for the names in double braces: with the model Atlas it
 * reads 'Model: Atlas', or 'Modelo: Atlas' in Spanish. The English object is the pattern for the
 * other language and for the type, so a new text begins here. Keys ending in _one and _other are
 * the singular and plural of one text, told apart by count.
 */
const en = {
  composer: {
    label: 'Message',
    placeholder: 'Ask for changes, or what comes next',
    placeholderBusy: 'Add something while the agent works',
    placeholderWaiting: 'The agent needs an answer first',
    placeholderNew: 'What should be done?',
    answers: 'Your answer to “{{question}}”',
    answerTooLate: 'The agent no longer waits for this answer.',
    answerFirst: 'The agent reads a message once you have chosen an answer above.',
    send: 'Send',
    stop: 'Stop',
    viewAlerts: 'View alerts',

    images: 'Images',
    removeImage: 'Remove image {{number}}',
    imageModelUnsupported: '{{model}} cannot see images. Choose another model to send one.',
    imageUnsupportedType: 'Images of the type {{type}} cannot be sent. PNG, JPEG, GIF and WebP can.',
    imageTooLarge: 'The image is too large. The limit is {{mb}} MB.',
    imagesTotalTooLarge: 'Together the images are too large. The limit for a message is {{mb}} MB.',

    mode: 'Mode: {{mode}}',
    model: 'Model: {{model}}',
    models: 'Models',
    chooseModel: 'Choose a model',
    moreModels_one: 'and {{count}} more: type some of its name',
    moreModels_other: 'and {{count}} more: type some of the name',
    manageProviders: 'Model providers…',
    effort: 'Effort',
    effortOf: 'Effort: {{effort}}',
    efforts: {
      automatic: 'Automatic',
      off: 'No thinking',
      on: 'Thinking',
      low: 'Low',
      medium: 'Medium',
      high: 'High',
      xhigh: 'Very high',
      max: 'Maximum',
    },
    faster: 'Faster',
    thorough: 'More thorough',

    files: 'Files',
    commandList: 'Commands',
    commands: {
      clear: 'Begin a new session in this folder',
      help: 'Show commands and shortcuts',
    },
    help: {
      title: 'Commands and shortcuts',
      commands: 'Commands',
      keys: 'While you write',
      send: 'Send; a working agent reads it at its next step',
      queue: 'Send once the agent has finished',
      newLine: 'New line',
      history: 'Earlier messages, from the beginning of the text',
      files: 'Name a file of the project',
    },
  },
  newSession: {
    title: 'New session',
    folder: 'Folder: {{folder}}',
    otherFolder: 'Another folder…',
    pickFolder: 'Choose a folder first.',
    modePlan: 'Plan',
    modePlanHint: 'Reads the project and writes a plan. Changes no code.',
    modeAsk: 'Ask first',
    modeAskHint: 'Asks before each step that you have not allowed.',
    modeAuto: 'Edit freely',
    modeAutoHint: 'Edits files by itself, asks before it runs commands.',
    modeYolo: 'Never ask',
    modeYoloHint: 'Does everything without asking, commands included.',
  },
  draft: {
    environmentLoading: 'This machine is still getting ready. Try again in a moment.',
    environmentUnavailable: 'Sessions cannot run on this machine.',
  },
  firstRun: {
    addProvider: {
      label: 'Add a model provider',
      reason: 'Agents need a model: from a service with your key, or from this machine.',
    },
    checkProvider: {
      label: 'Check the model provider',
      reason: 'Your provider has not offered any models yet.',
    },
    chooseFolder: {
      label: 'Choose a folder',
      reason: 'The agent works on the files of one folder.',
    },
  },
}

/**
 * The annotation makes the compiler compare this with the English object: a key that is absent,
 * misspelt or put in the wrong group is an error. It sees plain strings only, so it notices
 * neither a text left in English nor a changed name in the braces. Names such as {{question}} or
 * {{mb}} must therefore be kept letter for letter, while the words around them may move freely, as
 * in 'El límite es de {{mb}} MB.'
 */
const es: typeof en = {
  composer: {
    label: 'Mensaje',
    placeholder: 'Pide cambios o lo que venga después',
    placeholderBusy: 'Añade algo mientras el agente trabaja',
    placeholderWaiting: 'Antes, el agente espera respuesta',
    placeholderNew: '¿Qué hay que hacer?',
    answers: 'Tu respuesta a «{{question}}»',
    answerTooLate: 'El agente ya no espera esta respuesta.',
    answerFirst: 'El agente lee un mensaje en cuanto hayas elegido arriba una respuesta.',
    send: 'Enviar',
    stop: 'Detener',
    viewAlerts: 'Ver avisos',

    images: 'Imágenes',
    removeImage: 'Quitar la imagen {{number}}',
    imageModelUnsupported: '{{model}} no puede ver imágenes. Elige otro modelo para enviar una.',
    imageUnsupportedType: 'Las imágenes de tipo {{type}} no se pueden enviar. PNG, JPEG, GIF y WebP, sí.',
    imageTooLarge: 'La imagen es demasiado grande. El límite es de {{mb}} MB.',
    imagesTotalTooLarge: 'Las imágenes son demasiado grandes en conjunto. El límite por mensaje es de {{mb}} MB.',

    mode: 'Modo: {{mode}}',
    model: 'Modelo: {{model}}',
    models: 'Modelos',
    chooseModel: 'Elige un modelo',
    moreModels_one: 'y {{count}} más: escribe parte de su nombre',
    moreModels_other: 'y {{count}} más: escribe parte del nombre',
    manageProviders: 'Proveedores de modelos…',
    effort: 'Esfuerzo',
    effortOf: 'Esfuerzo: {{effort}}',
    efforts: {
      automatic: 'Automático',
      off: 'Sin razonar',
      on: 'Razonando',
      low: 'Bajo',
      medium: 'Medio',
      high: 'Alto',
      xhigh: 'Muy alto',
      max: 'Máximo',
    },
    faster: 'Más rápido',
    thorough: 'Más a fondo',

    files: 'Archivos',
    commandList: 'Comandos',
    commands: {
      clear: 'Empezar una sesión nueva en esta carpeta',
      help: 'Ver comandos y atajos',
    },
    help: {
      title: 'Comandos y atajos',
      commands: 'Comandos',
      keys: 'Mientras escribes',
      send: 'Enviar; si el agente está trabajando, lo lee en su siguiente paso',
      queue: 'Enviar cuando el agente haya terminado',
      newLine: 'Nueva línea',
      history: 'Mensajes anteriores, desde el principio del texto',
      files: 'Nombrar un archivo del proyecto',
    },
  },
  newSession: {
    title: 'Nueva sesión',
    folder: 'Carpeta: {{folder}}',
    otherFolder: 'Otra carpeta…',
    pickFolder: 'Elige antes una carpeta.',
    modePlan: 'Planificar',
    modePlanHint: 'Lee el proyecto y escribe un plan. No cambia código.',
    modeAsk: 'Preguntar antes',
    modeAskHint: 'Pregunta antes de cada paso que no hayas permitido.',
    modeAuto: 'Editar libremente',
    modeAutoHint: 'Edita archivos por su cuenta y pregunta antes de ejecutar comandos.',
    modeYolo: 'No preguntar',
    modeYoloHint: 'Lo hace todo sin preguntar, también los comandos.',
  },
  draft: {
    environmentLoading: 'Este equipo aún se está preparando. Inténtalo de nuevo en un momento.',
    environmentUnavailable: 'Las sesiones no pueden ejecutarse en este equipo.',
  },
  firstRun: {
    addProvider: {
      label: 'Añadir un proveedor de modelos',
      reason: 'Los agentes necesitan un modelo: de un servicio con tu clave, o de este equipo.',
    },
    checkProvider: {
      label: 'Revisar el proveedor',
      reason: 'Tu proveedor aún no ha ofrecido ningún modelo.',
    },
    chooseFolder: {
      label: 'Elegir una carpeta',
      reason: 'El agente trabaja con los archivos de una carpeta.',
    },
  },
}

/**
 * Keyed by language code, with the same tree of texts under each. A further language needs its own
 * object, annotated like the Spanish one, and an entry here.
 */
export default { en, es }

/**
 * An interface can extend a named type but not a typeof expression, hence this alias. As the
 * English object is not declared as const, its texts have the type string, and the Spanish ones
 * fit the same shape.
 */
type ComposerTexts = typeof en
/**
 * Adds to the types of the i18n module and leaves nothing behind at run time. The path is relative
 * to this file and must lead to the same module that the components import, so it has to change if
 * either of them moves.
 */
declare module '../../i18n/index.ts' {
  // The body stays empty because all members come from the type it extends. Declarations of one
  // interface merge, so these groups join whatever else Texts holds instead of replacing it. The
  // top-level names, composer, newSession, draft and firstRun, are therefore shared ground: if
  // another declaration extended Texts with a group of the same name but a different shape, the
  // compiler would report a conflict.
  interface Texts extends ComposerTexts {}
}
