/**
 * Holds the texts about where sessions come from, in English and Spanish, and adds their keys to
 * the type of all texts. The English object sets the shape that the other language has to follow.
 * `continues` and `madeBy` have no full stop because the origin's title comes after them, while
 * the two texts for a deleted origin stand alone.
 */
const en = {
  continuation: {
    agentsWorking: 'Agents are still at work in this session. Hand it over when they are done.',
    continuesGone: 'Goes on from a conversation that was deleted.',
    continues: 'Goes on from',
    madeBy: 'Started by the agent of',
    madeByGone: 'Started by the agent of a conversation that was deleted.',
    detach: 'Detach from where it comes from',
    elsewhere: 'Continue in another place',
    fork: 'Fork this conversation',
    handOff: 'Hand over to a new session',
    titleOf: 'Continue “{{title}}”',
    toChat: 'Mark as an ordinary chat',
    toPlan: 'Mark as work on a plan',
    withoutMessage: 'Begin without a message',
    working: 'The agent is working. Continue elsewhere after the turn.',
  },
}

/**
 * The type makes a missing or misspelt key a compile error. It does not check placeholders:
 * `{{title}}` has to be kept by hand in both languages.
 */
const es: typeof en = {
  continuation: {
    agentsWorking: 'Aún trabajan agentes en esta sesión. Traspásala cuando terminen.',
    continuesGone: 'Continúa una conversación que se eliminó.',
    continues: 'Continúa',
    madeBy: 'La inició el agente de',
    madeByGone: 'La inició el agente de una conversación que se eliminó.',
    detach: 'Separar de su origen',
    elsewhere: 'Continuar en otro lugar',
    fork: 'Bifurcar esta conversación',
    handOff: 'Traspasar a una sesión nueva',
    titleOf: 'Continuar «{{title}}»',
    toChat: 'Marcar como conversación normal',
    toPlan: 'Marcar como trabajo en un plan',
    withoutMessage: 'Empezar sin mensaje',
    working: 'El agente está trabajando. Continúa en otro lugar cuando termine el turno.',
  },
}

/**
 * Merges these keys into the shared interface by declaration, without an edit to the i18n module
 * itself.
 */
declare module '../../i18n/index.ts' {
  interface Texts extends Readonly<typeof en> {}
}

export default { en, es }
