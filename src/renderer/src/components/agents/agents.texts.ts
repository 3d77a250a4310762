/**
 * Holds the English and Spanish wording for agents, all under the one key `agents`, so that a text
 * is asked for as 'agents.tab' or 'agents.endWithSession'. English sets the shape: the Spanish
 * object is typed by it, and the Texts interface of i18n is widened by the same type. A new text
 * therefore has to be added to both languages. Words in double braces are filled in by the caller,
 * and the endings _one and _other mark the forms for a count.
 */
const en = {
  agents: {
    tab: 'Agents',
    none: 'No other agents yet',
    noneHint: 'Agents hand parts of their work to others, which work side by side. You see here what each one does.',
    working_one: '{{count}} agent at work',
    working_other: '{{count}} agents at work',
    waiting_one: ', {{count}} waits for you',
    waiting_other: ', {{count}} wait for you',
    show: 'Show',
    endWithSession: 'These agents end with it: {{names}}.',
    back: 'All agents',
    look: {
      queued: 'waits for its turn',
      running: 'works',
      waiting: 'waits for you',
      stopping: 'stopping',
      completed: 'done',
      failed: 'failed',
      cancelled: 'stopped',
    },
    phase: { implementation: 'implements', review: 'reviews' },
    onPlan_one: '{{count}} agent for the plan',
    onPlan_other: '{{count}} agents for the plan',
    group: {
      waiting_one: '{{count}} waits for you',
      waiting_other: '{{count}} wait for you',
      running: '{{count}} at work',
      done: '{{count}} done',
      problem: '{{count}} not finished',
      pending: '{{count}} queued',
    },
    inCopy: 'in a copy of its own',
    copy: 'Its changes lie in a copy of its own, {{folder}}. The agent of the conversation can take them over.',
    stop: 'Stop “{{title}}”',
    stopFailed: '“{{title}}” was not stopped',
    unreadable: 'What it has done could not be read: {{error}}',
    asks: 'Asked by the agent “{{title}}”',
    asksUnknown: 'Asked by another agent that works for this one',
    open: 'Show all that it did',
    closed: 'LoomDesk was closed while the agent worked.',
    stepLimit: 'The agent reached its limit of steps before it had finished.',
    mistakeLimit: 'The agent was stopped before it had finished, since it repeated itself or failed again and again.',
  },
}

/**
 * The type of `en` has plain strings as its values, so the wording is free while the keys must
 * match: a missing or surplus key does not compile. The placeholders are not checked by it, so
 * {{names}}, {{title}} and the others have to be kept by hand. The waiting texts directly below
 * working start with a comma in both languages, because they continue a sentence, as in “2 agents
 * at work, 1 waits for you”.
 */
const es: typeof en = {
  agents: {
    tab: 'Agentes',
    none: 'Aún no hay otros agentes',
    noneHint: 'Los agentes encargan partes de su trabajo a otros, que trabajan a la vez. Aquí ves qué hace cada uno.',
    working_one: '{{count}} agente trabajando',
    working_other: '{{count}} agentes trabajando',
    waiting_one: ', {{count}} te espera',
    waiting_other: ', {{count}} te esperan',
    show: 'Ver',
    endWithSession: 'Con ella terminan estos agentes: {{names}}.',
    back: 'Todos los agentes',
    look: {
      queued: 'espera su turno',
      running: 'trabaja',
      waiting: 'te espera',
      stopping: 'deteniendo',
      completed: 'terminado',
      failed: 'ha fallado',
      cancelled: 'detenido',
    },
    phase: { implementation: 'implementa', review: 'revisa' },
    onPlan_one: '{{count}} agente para el plan',
    onPlan_other: '{{count}} agentes para el plan',
    group: {
      waiting_one: '{{count}} te espera',
      waiting_other: '{{count}} te esperan',
      running: '{{count}} trabajando',
      done: '{{count}} listos',
      problem: '{{count}} sin terminar',
      pending: '{{count}} en cola',
    },
    inCopy: 'en una copia propia',
    copy: 'Sus cambios están en una copia propia, {{folder}}. El agente de la conversación puede incorporarlos.',
    stop: 'Detener «{{title}}»',
    stopFailed: 'No se ha detenido «{{title}}»',
    unreadable: 'No se ha podido leer lo que ha hecho: {{error}}',
    asks: 'Lo pide el agente «{{title}}»',
    asksUnknown: 'Lo pide otro agente que trabaja para este',
    open: 'Ver todo lo que ha hecho',
    closed: 'LoomDesk se cerró mientras el agente trabajaba.',
    stepLimit: 'El agente llegó a su límite de pasos antes de terminar.',
    mistakeLimit: 'El agente se detuvo antes de terminar, porque se repetía o fallaba una y otra vez.',
  },
}

/**
 * Derived from the English object, so that the type follows each change of the texts by itself.
 */
type AgentTexts = typeof en

export default { en, es }

/**
 * Merges into the Texts interface of that module. The path has to lead to the module itself, or
 * the keys would not become known there.
 */
declare module '../../i18n/index.ts' {
  // An interface is needed here, since a type alias cannot be merged with a declaration elsewhere.
  // The body stays empty as all keys come from AgentTexts.
  interface Texts extends AgentTexts {}
}
