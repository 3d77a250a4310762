/**
 * Holds the words of the plan panel in English and Spanish and adds their keys to the type of all
 * texts. The English object is the pattern: its type checks the Spanish one and is what gets
 * merged into the `Texts` interface. A new text therefore starts here and must then be given in
 * the other language, too.
 */
const en = {
  planPanel: {
    tab: 'Plan',
    progress: '{{done}}/{{total}} done',
    automatic: 'Goes on by itself',
    autoFailed: 'The agent was not told',
    unreadable: 'The plan could not be read: {{error}}',
    none: 'This session has no tasks yet.',
    noneHint: 'Write one below, or let the agent make a plan.',
    new: 'New',
    menu: 'Task actions',
    blockedBy: 'Blocked by: {{tasks}}',
    doneWhen: 'Done when: {{criterion}}',
    needsRefinement: 'Nobody has said yet when it is done.',
    markDone: 'Mark done',
    reopen: 'Reopen',
    drop: 'Drop',
    send: 'Send to the chat',
    agent: 'Agent',
    notChanged: 'The plan was not changed',
    newTask: 'New task',
    placeholder: 'What needs doing?',
    add: 'Add the task',
    notAdded: 'The task was not added',
    untitledTask: 'Untitled task',
    message: 'Work on the following task of the plan: "{{title}}"',
    messageCriterion: 'It is done when: {{text}}',
    messageNote: 'Notes: {{text}}',
    messageAgent: 'Profile: {{text}}',
  },
}

/**
 * A missing or extra key fails the type check. Names in double braces are not checked, as each
 * text is just a string: `{{done}}` and `{{total}}` must be spelled here as they are above.
 */
const es: typeof en = {
  planPanel: {
    tab: 'Plan',
    progress: '{{done}}/{{total}} hechas',
    automatic: 'Sigue por sí solo',
    autoFailed: 'No se ha avisado al agente',
    unreadable: 'No se ha podido leer el plan: {{error}}',
    none: 'Esta sesión aún no tiene tareas.',
    noneHint: 'Escribe una abajo o deja que el agente haga un plan.',
    new: 'Nueva',
    menu: 'Acciones de la tarea',
    blockedBy: 'Bloqueada por: {{tasks}}',
    doneWhen: 'Terminada cuando: {{criterion}}',
    needsRefinement: 'Nadie ha dicho aún cuándo está terminada.',
    markDone: 'Marcar como hecha',
    reopen: 'Reabrir',
    drop: 'Descartar',
    send: 'Enviar al chat',
    agent: 'Agente',
    notChanged: 'El plan no ha cambiado',
    newTask: 'Nueva tarea',
    placeholder: '¿Qué hay que hacer?',
    add: 'Añadir la tarea',
    notAdded: 'La tarea no se ha añadido',
    untitledTask: 'Tarea sin título',
    message: 'Trabaja en la siguiente tarea del plan: "{{title}}"',
    messageCriterion: 'Criterio de terminado: {{text}}',
    messageNote: 'Notas: {{text}}',
    messageAgent: 'Perfil: {{text}}',
  },
}

export default { en, es }

/**
 * An interface cannot extend `typeof en` directly, so the type needs a name first.
 */
type PlanPanelTexts = typeof en
declare module '../../i18n/index.ts' {
  // The body stays empty because all keys come from the extended type.
  interface Texts extends PlanPanelTexts {}
}
