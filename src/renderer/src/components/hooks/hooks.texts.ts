/**
 * Holds the English and Spanish wording for the hooks notice, dialog and settings card, and adds
 * its keys to the shared `Texts` type. The components build some keys at run time, as in
 * `hooks.events.${event}` and `hooks.statuses.${status}`, so the names under `events` and
 * `statuses` must equal the values that arrive over IPC. The `_one` and `_other` forms belong to a
 * key that is requested without the ending and with a `count`: `hooks.look` with 1 gives “Look at
 * it”, with 2 “Look at them”.
 */
const en = {
  hooks: {
    title: 'Hooks',
    listTitle: 'Programs that take part',
    hint: 'They run at certain points of an agent’s work, to check or to record it. A hook has the name of its event, such as “tool_call.sh”, and lies in “.tarvo/hooks” of the project or of your home folder. It reads what happens as JSON from its input.',
    waiting_one: 'This project brings a hook. It waits for your yes.',
    waiting_other: 'This project brings {{count}} hooks. They wait for your yes.',
    look_one: 'Look at it',
    look_other: 'Look at them',
    dismiss: 'Not now',
    dialogTitle_one: 'May this program run?',
    dialogTitle_other: 'May these programs run?',
    dialogHint:
      'Programs of a project run on your computer, with all that you may do there, while agents work in the project. After each change, you are asked again.',
    allow_one: 'Let it run',
    allow_other: 'Let them run',
    revoke: 'Stop it from running',
    allowFailed: 'The hook stays as it was',
    readFailed: 'The hook cannot be read: {{error}}',
    waits: 'Waits for your yes',
    events: {
      agent_start: 'When an agent begins a conversation',
      agent_resume: 'When an agent goes on with a conversation',
      prompt_submit: 'With each message to an agent',
      tool_call: 'Before each step of an agent, which it can refuse',
      tool_result: 'After each step of an agent',
      tool_failure: 'After each step that has failed',
      agent_end: 'When an agent has finished',
      agent_error: 'When an agent has failed',
      agent_abort: 'When an agent was stopped',
      session_shutdown: 'When the work of an agent was ended',
    },
    runs: 'Last runs in this session',
    statuses: { completed: 'ran', failed: 'failed', stopped: 'stopped', timed_out: 'took too long' },
  },
}

/**
 * Typed after the English object, so a key that is missing or misspelt here fails type checking.
 * The values are plain strings to the compiler, which means that `{{count}}` and `{{error}}` are
 * not checked and have to be carried over by hand.
 */
const es: typeof en = {
  hooks: {
    title: 'Hooks',
    listTitle: 'Programas que participan',
    hint: 'Se ejecutan en ciertos momentos del trabajo de un agente, para comprobarlo o registrarlo. Un hook lleva el nombre de su evento, como «tool_call.sh», y está en «.tarvo/hooks» del proyecto o de tu carpeta personal. Lee lo que ocurre, en JSON, de su entrada.',
    waiting_one: 'Este proyecto trae un hook. Espera tu visto bueno.',
    waiting_other: 'Este proyecto trae {{count}} hooks. Esperan tu visto bueno.',
    look_one: 'Verlo',
    look_other: 'Verlos',
    dismiss: 'Ahora no',
    dialogTitle_one: '¿Puede ejecutarse este programa?',
    dialogTitle_other: '¿Pueden ejecutarse estos programas?',
    dialogHint:
      'Los programas de un proyecto se ejecutan en tu equipo, con todo lo que tú puedes hacer en él, mientras los agentes trabajan en el proyecto. Tras cada cambio se te vuelve a preguntar.',
    allow_one: 'Permitir que se ejecute',
    allow_other: 'Permitir que se ejecuten',
    revoke: 'Que no se ejecute más',
    allowFailed: 'El hook sigue como estaba',
    readFailed: 'No se puede leer el hook: {{error}}',
    waits: 'Espera tu visto bueno',
    events: {
      agent_start: 'Cuando un agente empieza una conversación',
      agent_resume: 'Cuando un agente sigue con una conversación',
      prompt_submit: 'Con cada mensaje a un agente',
      tool_call: 'Antes de cada paso de un agente, que puede rechazar',
      tool_result: 'Después de cada paso de un agente',
      tool_failure: 'Después de cada paso que ha fallado',
      agent_end: 'Cuando un agente ha terminado',
      agent_error: 'Cuando un agente ha fallado',
      agent_abort: 'Cuando se ha detenido a un agente',
      session_shutdown: 'Cuando se ha puesto fin al trabajo de un agente',
    },
    runs: 'Últimas ejecuciones en esta sesión',
    statuses: { completed: 'ejecutado', failed: 'ha fallado', stopped: 'detenido', timed_out: 'ha tardado demasiado' },
  },
}

/**
 * The property names are the language codes, and both objects have the same shape.
 */
export default { en, es }

/**
 * An interface cannot extend `typeof en` directly, so the type needs a name first.
 */
type HooksTexts = typeof en
/**
 * Merges into the `Texts` interface of the i18n module. All texts meet there under their top-level
 * key, so a second file that declared `hooks` with another shape would be a type error.
 */
declare module '../../i18n/index.ts' {
  interface Texts extends HooksTexts {}
}
