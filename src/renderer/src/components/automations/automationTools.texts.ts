/**
 * Holds the English and Spanish texts for the scheduler tools and for failures around automations.
 * The English object sets the shape: its type binds the Spanish one and is merged into the Texts
 * interface of the i18n module, so a new text starts here and is then needed in Spanish. Names in
 * double braces are filled in by the caller. Keys ending in _one and _other are plural forms that
 * i18next picks by count, which is why the contribution names only "automationTools.changed".
 */
const en = {
  automationTools: {
    look: 'Looking at the automations',
    lookQuestion: 'Look at your automations?',
    looked_one: 'looked at the automations',
    looked_other: 'looked at the automations {{count}} times',
    change: 'Setting up an automation',
    changed_one: 'set up an automation',
    changed_other: 'set up automations {{count}} times',
    ask: {
      create: 'Make the automation “{{name}}”?',
      update: 'Change the automation “{{name}}”?',
      pause: 'Pause the automation “{{name}}”?',
      resume: 'Let the automation “{{name}}” run again?',
      delete: 'Delete the automation “{{name}}” with its history and the conversations of its runs?',
      run: 'Run the automation “{{name}}” now?',
    },
    newName: 'New name: {{name}}',
    when: '{{schedule}}, {{timezone}}',
    next: 'Next run: {{time}}',
    until: 'Until {{time}}',
    folder: 'In {{folder}}',
    plan: 'Looks, and changes nothing',
    act: 'Not only looks, but changes things, too',
    webhook: 'Another program starts the automation with a secret address.',
    noWebhook: 'No other program can start it any more.',
    model: 'With the model {{model}}',
    tools: 'Can use: {{tools}}',
  },
  automationFailures: {
    'run-gone': 'This run is no longer there.',
    'file-gone': 'This run has no such file.',
    'tasks-left': 'The automation “{{name}}” was not saved, and its tasks could not be removed again: {{id}}',
    'nothing-to-do': 'Say what the automation is to do.',
    'no-webhooks': 'Automations cannot be started from outside yet.',
    'invalid-timezone': 'There is no such time zone.',
    'model-unavailable': 'No model answered: {{detail}}',
    'unreadable-response': 'The model’s answer cannot be used: {{detail}}',
    'invalid-pattern': 'That is no time at which something could run: {{detail}}',
    'missing-label': 'The model did not say in words when it runs. Try again.',
    'invalid-end-date': 'The end does not fit: {{detail}}',
    'invalid-tasks': 'The model’s tasks cannot be used: {{detail}}',
  },
}

/**
 * Without "as const" each text is typed as string, so a translation may have any wording but must
 * have the same keys. A key missing from the Spanish object, or one too many, is a type error.
 */
type AutomationToolTexts = typeof en

/**
 * The compiler compares keys, not placeholders. Each {{name}}, {{time}} or {{detail}} must keep
 * its English spelling, or the value is not filled in, though it may stand elsewhere in the
 * sentence: {{count}} comes last but one in English "looked_other" and in the middle here.
 */
const es: AutomationToolTexts = {
  automationTools: {
    look: 'Mirando las automatizaciones',
    lookQuestion: '¿Mirar tus automatizaciones?',
    looked_one: 'miró las automatizaciones',
    looked_other: 'miró {{count}} veces las automatizaciones',
    change: 'Preparando una automatización',
    changed_one: 'preparó una automatización',
    changed_other: 'preparó automatizaciones {{count}} veces',
    ask: {
      create: '¿Crear la automatización «{{name}}»?',
      update: '¿Cambiar la automatización «{{name}}»?',
      pause: '¿Pausar la automatización «{{name}}»?',
      resume: '¿Volver a ejecutar la automatización «{{name}}»?',
      delete: '¿Eliminar la automatización «{{name}}» con su historial y las conversaciones de sus ejecuciones?',
      run: '¿Ejecutar ahora la automatización «{{name}}»?',
    },
    newName: 'Nuevo nombre: {{name}}',
    when: '{{schedule}}, {{timezone}}',
    next: 'Próxima ejecución: {{time}}',
    until: 'Hasta {{time}}',
    folder: 'En {{folder}}',
    plan: 'Mira, y no cambia nada',
    act: 'No solo mira: también hace cambios',
    webhook: 'Otro programa inicia la automatización con una dirección secreta.',
    noWebhook: 'Ningún otro programa puede iniciarla ya.',
    model: 'Con el modelo {{model}}',
    tools: 'Puede usar: {{tools}}',
  },
  automationFailures: {
    'run-gone': 'Esta ejecución ya no está.',
    'file-gone': 'Esta ejecución no tiene ese archivo.',
    'tasks-left': 'La automatización «{{name}}» no se ha guardado, y sus tareas no se han podido retirar: {{id}}',
    'nothing-to-do': 'Di qué tiene que hacer la automatización.',
    'no-webhooks': 'Las automatizaciones todavía no se pueden iniciar desde fuera.',
    'invalid-timezone': 'No existe esa zona horaria.',
    'model-unavailable': 'Ningún modelo ha respondido: {{detail}}',
    'unreadable-response': 'La respuesta del modelo no sirve: {{detail}}',
    'invalid-pattern': 'A esas horas no se podría ejecutar nada: {{detail}}',
    'missing-label': 'El modelo no ha dicho con palabras cuándo se ejecuta. Vuelve a intentarlo.',
    'invalid-end-date': 'El final no encaja: {{detail}}',
    'invalid-tasks': 'Las tareas del modelo no sirven: {{detail}}',
  },
}

export default { en, es }

/**
 * Declaration merging adds these groups to Texts for the type checker and leaves nothing at run
 * time. The texts themselves travel through the default export, so both are needed. An interface
 * can extend this alias because it stands for an object type with known keys.
 */
declare module '../../i18n/index.ts' {
  interface Texts extends AutomationToolTexts {}
}
