/**
 * Holds the wording for project plans in English and Spanish, under the one group `projectPlans`,
 * and makes its keys known to the type checker. The English object sets the shape, the Spanish one
 * is checked against it, and the default export hands out both by language code. The interface at
 * the end adds the same shape to the texts of the i18n module, so a new key needs a text in both
 * objects but no type of its own. Names in double braces, such as `{{title}}`, are places for
 * values that are filled in when the text is shown.
 */
const en = {
  projectPlans: {
    tab: 'Project plan',
    show: 'Show its plan',
    gone: 'This plan is no longer there.',
    none: 'No plans yet.',
    status: {
      reserved: 'Taken',
      stopped: 'Waits',
      working: 'An agent is working',
      finished: 'Done',
      unstarted: 'Not begun',
    },
    menu: 'Options of “{{title}}”',
    information: 'Information',
    rename: 'Rename',
    reserve: 'Reserve',
    reserveDescription: 'Nobody else works on it meanwhile',
    release: 'Release',
    releaseDescription: 'Others can work on it again',
    handOver: 'Hand over',
    handOverDescription: 'With a note for whoever goes on',
    remove: 'Delete',

    start: 'Start',
    startDescription: 'In a copy. Finished tasks are pushed.',
    starting: 'Starting…',
    goOn: 'Go on',
    refine: 'Plan with an agent',
    startMessage: 'Work on the plan “{{title}}”.',
    refineMessage: 'Let us go through the plan “{{title}}”.',
    launchFailed: 'The plan could not be started',
    noFolder: 'The project has no folder on this computer.',
    makeCommit:
      'An agent works on a plan in a copy of the last commit. Run “git init” in the folder, commit its files, and try again.',
    alreadyRunning: 'Another conversation is working on this plan. Wait until it rests, or stop it.',
    notPublished: 'Finished tasks could not be pushed to “{{remote}}”',

    heldTitle: '{{name}} is working on “{{title}}”',
    heldUntil: 'The plan is taken until {{time}}, or until it is handed over.',
    freeTitle: '“{{title}}” is free',
    freeDescription: 'You can start it now.',

    handOverTitle: 'Hand over “{{title}}”',
    handOverNote: 'How far has it come?',
    handOverHint: 'The next agent reads it before it begins.',
    staysWithoutSession: 'Its plan stays in the project, and an agent can go on with it in a new session.',
    removeTitle: 'Delete the plan “{{title}}”?',
    removeWarning: 'It goes with all of its tasks, for everybody in the project. Conversations and branches stay.',
    removeConfirm: 'Delete plan',
    changeFailed: 'The plan “{{title}}” could not be changed',

    takenBy: 'Taken by',
    you: 'you',
    takenUntil: '{{name}}, until {{time}}',
    branch: 'Branch',
    published: 'Published up to',
    review: 'Review',
    conversation: 'Conversation',
    handedOverBy: 'Note of {{name}}',
    lastNote: 'Last note',
  },
}

/**
 * `typeof en` makes the compiler refuse a missing or misspelt key here, so both languages have to
 * change together. It sees the values as plain strings, though: a text left in English or a
 * placeholder spelt differently passes unnoticed. Keep the placeholder names of the English text,
 * while the words around them are free: `takenUntil` has `{{name}}` and `{{time}}` in both.
 */
const es: typeof en = {
  projectPlans: {
    tab: 'Plan del proyecto',
    show: 'Mostrar su plan',
    gone: 'Este plan ya no existe.',
    none: 'Aún no hay planes.',
    status: {
      reserved: 'Ocupado',
      stopped: 'En espera',
      working: 'Un agente trabaja en él',
      finished: 'Terminado',
      unstarted: 'Sin empezar',
    },
    menu: 'Opciones de «{{title}}»',
    information: 'Información',
    rename: 'Cambiar el nombre',
    reserve: 'Reservar',
    reserveDescription: 'Mientras tanto, nadie más trabaja en él',
    release: 'Soltar',
    releaseDescription: 'Otros pueden volver a trabajar en él',
    handOver: 'Ceder',
    handOverDescription: 'Con una nota para quien siga',
    remove: 'Eliminar',

    start: 'Empezar',
    startDescription: 'En una copia. Lo terminado se sube.',
    starting: 'Empezando…',
    goOn: 'Seguir',
    refine: 'Planificar con un agente',
    startMessage: 'Trabaja en el plan «{{title}}».',
    refineMessage: 'Repasemos el plan «{{title}}».',
    launchFailed: 'No se ha podido empezar el plan',
    noFolder: 'El proyecto no tiene carpeta en este equipo.',
    makeCommit:
      'Los agentes trabajan en una copia del último commit. Ejecuta «git init» en la carpeta, haz un commit con sus archivos y vuelve a intentarlo.',
    alreadyRunning: 'Otra conversación trabaja en este plan. Espera a que termine o detenla.',
    notPublished: 'No se han podido enviar las tareas terminadas a «{{remote}}»',

    heldTitle: '{{name}} trabaja en «{{title}}»',
    heldUntil: 'El plan está ocupado hasta {{time}}, o hasta que lo ceda.',
    freeTitle: '«{{title}}» está libre',
    freeDescription: 'Ya puedes empezarlo.',

    handOverTitle: 'Ceder «{{title}}»',
    handOverNote: '¿Hasta dónde ha llegado?',
    handOverHint: 'El siguiente agente lo lee antes de empezar.',
    staysWithoutSession: 'Su plan se queda en el proyecto, y un agente puede seguir con él en una sesión nueva.',
    removeTitle: '¿Eliminar el plan «{{title}}»?',
    removeWarning:
      'Se elimina con todas sus tareas, para todas las personas del proyecto. Las conversaciones y las ramas se conservan.',
    removeConfirm: 'Eliminar plan',
    changeFailed: 'No se ha podido cambiar el plan «{{title}}»',

    takenBy: 'Ocupado por',
    you: 'ti',
    takenUntil: '{{name}}, hasta {{time}}',
    branch: 'Rama',
    published: 'Publicado hasta',
    review: 'Revisión',
    conversation: 'Conversación',
    handedOverBy: 'Nota de {{name}}',
    lastNote: 'Última nota',
  },
}

/**
 * The property names are the language codes. This export also makes the file a module, which the
 * augmentation below needs in order to add to another module.
 */
export default { en, es }

/**
 * An interface can extend a named type but not a `typeof` expression, so the shape gets a name
 * first.
 */
type ProjectPlanTexts = typeof en
/**
 * The path is relative to this file and has to lead to the module whose `Texts` is extended, so it
 * changes when this file moves. The block is for the type checker alone and leaves nothing at run
 * time: the texts themselves travel through the default export.
 */
declare module '../../i18n/index.ts' {
  interface Texts extends ProjectPlanTexts {}
}
