/**
 * Holds the texts for background jobs in English and Spanish and adds their keys to the typed
 * texts of the i18n module. English is the model that the Spanish object and the Texts interface
 * are typed after. Two groups are reached by keys built from values: status by the status of a
 * job, and completionModes by the names of the modes. Their keys therefore have to match those
 * values letter for letter.
 */
const en = {
  jobs: {
    tab: 'Background jobs',
    none: 'Nothing runs in the background',
    noneHint: 'Servers, long builds and tests that the agent starts stand here, also after its turn.',
    status: {
      queued: 'starting',
      running: 'running',
      passed: 'done',
      failed: 'failed',
      cancelled: 'stopped',
      timeout: 'took too long',
      unknown: 'ended, nobody saw how',
    },
    failedWith: 'failed with code {{code}}',
    stop: 'Stop {{name}}',
    stopping: 'stopping',
    stopFailed: '“{{name}}” could not be stopped',
    outputOf: 'Output of {{name}}',
    noOutput: 'No output yet',
    onlyTail: 'Only the end of its output is still there.',
    ended: 'A background job has ended',
    agentWentOn: 'The agent looks at the result',
    endWithSession: 'These jobs end with it: {{names}}.',
    settings: 'Background jobs',
    completionMode: 'When a job ends',
    completionModeHint: 'For jobs where the agent does not ask for anything else.',
    completionModes: {
      pending: 'Tell the agent with the next message',
      auto: 'Let the agent go on by itself',
      notify: 'Tell only me',
    },
    actionStart: 'Starting a background job',
    actionWait: 'Waiting for a background job',
    actionLook: 'Looking after a background job',
    question: 'Start a background job?',
    started_one: 'started a background job',
    started_other: 'started {{count}} background jobs',
    looked: 'looked after background jobs',
  },
}

/**
 * The type catches a missing key but not a changed placeholder, since the values are plain
 * strings. {{code}}, {{name}}, {{names}} and {{count}} are filled in by name and must stay
 * untranslated. started_one and started_other are i18next's plural forms: a count of 1 takes the
 * first, 2 gives "inició 2 trabajos en segundo plano". "looked" has no such forms and reads the
 * same for any count.
 */
const es: typeof en = {
  jobs: {
    tab: 'Trabajos en segundo plano',
    none: 'No hay nada en segundo plano',
    noneHint: 'Aquí están los servidores, compilaciones y pruebas largas que inicia el agente, también tras su turno.',
    status: {
      queued: 'iniciando',
      running: 'en marcha',
      passed: 'terminado',
      failed: 'ha fallado',
      cancelled: 'detenido',
      timeout: 'ha tardado demasiado',
      unknown: 'terminado, nadie vio cómo',
    },
    failedWith: 'ha fallado con el código {{code}}',
    stop: 'Detener {{name}}',
    stopping: 'deteniendo',
    stopFailed: 'No se pudo detener «{{name}}»',
    outputOf: 'Salida de {{name}}',
    noOutput: 'Aún sin salida',
    onlyTail: 'Solo queda el final de su salida.',
    ended: 'Ha terminado un trabajo en segundo plano',
    agentWentOn: 'El agente mira el resultado',
    endWithSession: 'Con ella terminan: {{names}}.',
    settings: 'Trabajos en segundo plano',
    completionMode: 'Cuando termina un trabajo',
    completionModeHint: 'Para los trabajos en los que el agente no pide otra cosa.',
    completionModes: {
      pending: 'Decírselo al agente con el próximo mensaje',
      auto: 'Dejar que el agente siga por su cuenta',
      notify: 'Decírmelo solo a mí',
    },
    actionStart: 'Iniciando un trabajo en segundo plano',
    actionWait: 'Esperando un trabajo en segundo plano',
    actionLook: 'Atendiendo un trabajo en segundo plano',
    question: '¿Iniciar un trabajo en segundo plano?',
    started_one: 'inició un trabajo en segundo plano',
    started_other: 'inició {{count}} trabajos en segundo plano',
    looked: 'atendió trabajos en segundo plano',
  },
}

/**
 * The property names are the language codes, and both objects have the same shape.
 */
export default { en, es }

/**
 * The alias gives the shape a name, as an interface cannot extend "typeof en" directly.
 */
type JobTexts = typeof en
/**
 * Merges into the existing Texts interface, for the type checker alone. The import path has to
 * lead to the same module that declares it, or the keys would not be added there.
 */
declare module '../../i18n/index.ts' {
  // The keys come from English, so a new text is written there first; the Spanish object then
  // fails the type check until it has one too.
  interface Texts extends JobTexts {}
}
