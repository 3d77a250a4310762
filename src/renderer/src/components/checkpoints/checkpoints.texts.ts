/**
 * Holds what the checkpoint list and its dialogs say, in English and Spanish. The English object
 * is also the source of the types: the Spanish one has to match its shape, and the declaration at
 * the end adds that shape to the texts of the app. Components ask for a text by its path, such as
 * `checkpoints.title`, and values fill the places in double braces. Where a text depends on a
 * number, a pair of keys ends in `_one` and `_other`: three restored files take `undoFiles_other`
 * and read “3 files are put back”.
 */
const en = {
  checkpoints: {
    title: 'Checkpoints',
    command: 'Undo what the agent did',
    none: 'There is nothing to undo yet. In a folder with a git repository, you can go back to before each message that you send.',
    before: 'Before “{{message}}”',
    restore: 'Files only',
    restoreOf: 'Files only: before “{{message}}”',
    undo: 'Files and conversation',
    undoOf: 'Files and conversation: “{{message}}” and all after it',
    restoreTitle: 'Put these files back?',
    restoreHint:
      'They will be as they were at {{time}}. The conversation stays, and so do your branch and your commits.',
    restoreConfirm: 'Put back',
    unchanged: 'All files are as they were then.',
    undoTitle: 'Undo this?',
    undoMessages: '“{{message}}” and all after it leave the conversation.',
    undoFiles_one: '{{count}} file is put back. Your branch and your commits stay.',
    undoFiles_other: '{{count}} files are put back. Your branch and your commits stay.',
    undoNoFiles: 'No file changes.',
    undoKept_one: '{{count}} file that only you have changed stays as it is.',
    undoKept_other: '{{count}} files that only you have changed stay as they are.',
    undoIgnored: 'What commands have changed in files that git ignores stays.',
    undoIgnoredKept: 'These have changed again since the agent edited them, and stay as they are: {{names}}.',
    restoreIgnored: 'Files that git ignores stay as they are.',
    tooLarge: 'Files of more than 50 MB that are not committed stay as they are: {{names}}.',
    undoPlan: 'Tasks of the plan that the agent has finished since then are open again.',
    undoSharedPlan: 'The plan stays as it is, also where it says that something is done.',
    own: 'your own changes go, too',
    undoConfirm: 'Undo',
    undone: 'Undone',
    restored: 'The files are as they were',
    moreFiles_one: 'and {{count}} more',
    moreFiles_other: 'and {{count}} more',
    pending: 'An undo was cut short, and may have put back only some of the files.',
    resume: 'Finish it',
    discard: 'Leave it so',
    discardTitle: 'Leave the files as they are?',
    discardHint: 'Those that were put back stay so, the others keep the work of the agent. The conversation stays.',
    blocked:
      'Files have changed since the agent’s last turn, and an undo would take that away as well. Nothing was changed. Put those changes back first, or send the next message: they then belong to what stays.',
    damagedJournal: 'What is left of that undo cannot be read, so it cannot be finished.',
    noRepository: 'The folder of this session has no git repository, so its files cannot be put back.',
    missing: 'There is no checkpoint from before that message.',
    otherFolder:
      'The session worked in another folder before that message, and its files cannot be put back from this one.',
    inUse: 'The agent of “{{title}}” is working with the same files. You can go back when it has finished.',
    working: 'An agent is still working. You can go back when it has finished.',
  },
}

/**
 * With the type of the English texts, a key that is missing here or exists only here fails the
 * type check. The values are typed as plain strings, though, so nothing compares the places in
 * braces: `{{message}}`, `{{time}}`, `{{names}}`, `{{title}}` and `{{count}}` have to be kept by
 * hand under the same keys. Both forms of `moreFiles` read the same in both languages, and still
 * both have to be there, since the ending is chosen by the number.
 */
const es: typeof en = {
  checkpoints: {
    title: 'Puntos de control',
    command: 'Deshacer lo que hizo el agente',
    none: 'Todavía no hay nada que deshacer. En una carpeta con un repositorio de git, puedes volver a antes de cada mensaje que envías.',
    before: 'Antes de «{{message}}»',
    restore: 'Solo los archivos',
    restoreOf: 'Solo los archivos: antes de «{{message}}»',
    undo: 'Archivos y conversación',
    undoOf: 'Archivos y conversación: «{{message}}» y todo lo que siguió',
    restoreTitle: '¿Restaurar estos archivos?',
    restoreHint:
      'Quedarán como estaban en ese momento ({{time}}). Se conservan la conversación, tu rama y tus commits.',
    restoreConfirm: 'Restaurar',
    unchanged: 'Todos los archivos están como entonces.',
    undoTitle: '¿Deshacer esto?',
    undoMessages: '«{{message}}» y todo lo que siguió salen de la conversación.',
    undoFiles_one: '{{count}} archivo vuelve a su estado anterior. Se conservan tu rama y tus commits.',
    undoFiles_other: '{{count}} archivos vuelven a su estado anterior. Se conservan tu rama y tus commits.',
    undoNoFiles: 'No cambia ningún archivo.',
    undoKept_one: '{{count}} archivo que solo tú has cambiado se queda como está.',
    undoKept_other: '{{count}} archivos que solo tú has cambiado se quedan como están.',
    undoIgnored: 'Se queda lo que los comandos han cambiado en archivos que git ignora.',
    undoIgnoredKept: 'Estos han cambiado de nuevo desde que el agente los editó, y se quedan como están: {{names}}.',
    restoreIgnored: 'Los archivos que git ignora se quedan como están.',
    tooLarge: 'Los archivos de más de 50 MB que no están en un commit se quedan como están: {{names}}.',
    undoPlan: 'Las tareas del plan que el agente ha terminado desde entonces vuelven a estar abiertas.',
    undoSharedPlan: 'El plan se queda como está, también donde dice que algo está hecho.',
    own: 'también se van tus propios cambios',
    undoConfirm: 'Deshacer',
    undone: 'Deshecho',
    restored: 'Los archivos están como estaban',
    moreFiles_one: 'y {{count}} más',
    moreFiles_other: 'y {{count}} más',
    pending: 'Se interrumpió una operación de deshacer, y quizá solo algunos archivos volvieron a su estado anterior.',
    resume: 'Terminarla',
    discard: 'Dejarlo así',
    discardTitle: '¿Dejar los archivos como están?',
    discardHint:
      'Los que ya volvieron a su estado anterior se quedan así, los demás conservan el trabajo del agente. La conversación se conserva.',
    blocked:
      'Hay archivos que han cambiado desde el último turno del agente, y deshacer se llevaría también esos cambios. No se ha cambiado nada. Retira antes esos cambios o envía el siguiente mensaje: entonces forman parte de lo que se conserva.',
    damagedJournal: 'Lo que queda de esa operación no se puede leer, así que no se puede terminar.',
    noRepository:
      'La carpeta de esta sesión no tiene un repositorio de git, así que sus archivos no pueden volver a un estado anterior.',
    missing: 'No hay ningún punto de control anterior a ese mensaje.',
    otherFolder:
      'Antes de ese mensaje, la sesión trabajaba en otra carpeta, y desde esta no se pueden restaurar sus archivos.',
    inUse: 'El agente de «{{title}}» está trabajando con los mismos archivos. Podrás volver atrás cuando termine.',
    working: 'Un agente sigue trabajando. Podrás volver atrás cuando termine.',
  },
}

/**
 * The keys are language codes. Another language would be one more object of the type `typeof en`,
 * so that the compiler finds the texts it lacks.
 */
export default { en, es }

/**
 * An interface can extend a named type but not a `typeof` expression, hence the alias. It follows
 * the English object, so a new text needs no second entry in a type.
 */
type CheckpointTexts = typeof en
/**
 * Adds to the types of the i18n module and has no effect at run time. It works as an addition
 * because this file is itself a module, and the path has to lead to the module that declares
 * `Texts`.
 */
declare module '../../i18n/index.ts' {
  // The body is empty because everything is inherited. Interfaces of the same name merge, so each
  // feature can add its own texts this way. Two that used the same top-level key with different
  // shapes would clash in the type check, which is why all texts here sit under the single key
  // `checkpoints`.
  interface Texts extends CheckpointTexts {}
}
