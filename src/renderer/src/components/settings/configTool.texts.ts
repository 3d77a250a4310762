/**
 * Holds the English and Spanish texts under the `configTool` key and adds their shape to the app's
 * text type. The `ask` entries with `{{target}}` are whole questions, while the lower-case entries
 * are phrases that fit into them: with `language`, `askSet` reads "Change the language?". A new
 * phrase should therefore start in lower case and work in the middle of a sentence.
 */
const en = {
  configTool: {
    action: 'Looking after the settings',
    done_one: 'looked after the settings',
    done_other: 'looked after the settings {{count}} times',
    askInspect: 'Look at your settings?',
    askSet: 'Change {{target}}?',
    askUndo: 'Take back the change of {{target}}?',
    askProfile: 'Save the agent “{{target}}”?',
    askWiderProfile: 'Save the agent “{{target}}”, which may use more tools or skills?',
    askDeleteProfile: 'Delete the agent “{{target}}”?',
    commits: 'how commits are made',
    contextSizes: 'the sizes of conversations',
    default: 'As it was at first',
    documentRules: 'the rules for documents',
    escalation: 'the order of the agents',
    helperModel: 'the model for small tasks',
    instructions: 'your instructions for all agents',
    jobEnds: 'how agents hear of finished jobs',
    language: 'the language',
    memory: 'the memory of agents',
    model: 'the model of new sessions',
    none: 'None',
    off: 'Off',
    on: 'On',
    shortcuts: 'the keyboard shortcuts',
    terminal: 'the colours of terminals',
    visionModel: 'the model for pictures',
    zoom: 'the size of the text',
  },
}

/**
 * Without `as const` the values widen to `string`, so a translation must have the same keys but
 * may word them freely.
 */
type ConfigToolTexts = typeof en

/**
 * A missing or additional key fails the type check. A misspelt placeholder does not, so
 * `{{target}}` and `{{count}}` have to be kept exactly.
 */
const es: ConfigToolTexts = {
  configTool: {
    action: 'Ocupándose de los ajustes',
    done_one: 'se ocupó de los ajustes',
    done_other: 'se ocupó {{count}} veces de los ajustes',
    askInspect: '¿Mirar tus ajustes?',
    askSet: '¿Cambiar {{target}}?',
    askUndo: '¿Deshacer el cambio de {{target}}?',
    askProfile: '¿Guardar el agente «{{target}}»?',
    askWiderProfile: '¿Guardar el agente «{{target}}», que podrá usar más herramientas o habilidades?',
    askDeleteProfile: '¿Eliminar el agente «{{target}}»?',
    commits: 'cómo se hacen los commits',
    contextSizes: 'los tamaños de las conversaciones',
    default: 'Como era al principio',
    documentRules: 'las reglas de los documentos',
    escalation: 'el orden de los agentes',
    helperModel: 'el modelo para tareas pequeñas',
    instructions: 'tus instrucciones para todos los agentes',
    jobEnds: 'cómo se enteran los agentes del fin de los trabajos',
    language: 'el idioma',
    memory: 'la memoria de los agentes',
    model: 'el modelo de las sesiones nuevas',
    none: 'Ninguna',
    off: 'Desactivado',
    on: 'Activado',
    shortcuts: 'los atajos de teclado',
    terminal: 'los colores de las terminales',
    visionModel: 'el modelo para imágenes',
    zoom: 'el tamaño del texto',
  },
}

export default { en, es }

/**
 * Merges the keys into the existing `Texts` interface. This exists for the type checker alone and
 * adds no text at run time.
 */
declare module '../../i18n/index.ts' {
  interface Texts extends ConfigToolTexts {}
}
