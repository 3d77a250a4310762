/**
 * Holds the texts for the session tools in English and Spanish, and merges their keys into the
 * shared `Texts` type. Keys ending in `_one` and `_other` are plural forms: the tool entries name
 * only the part before, such as `sessionTools.created`, and the count picks the form. `{{target}}`
 * is filled with what an entry's `target` function returns.
 */
const en = {
  sessionTools: {
    create: 'Starting a session',
    askCreate: 'Start a session in {{target}}?',
    copy: 'In a copy of the project, on a branch of its own',
    copyOf: 'In a copy of “{{branch}}”, on a branch of its own',
    created_one: 'started a session',
    created_other: 'started {{count}} sessions',
    write: 'Writing to another session',
    askPrompt: 'Give “{{target}}” something to do?',
    askSend: 'Leave a message for “{{target}}”?',
    written_one: 'wrote to another session',
    written_other: 'wrote to other sessions {{count}} times',
    look: 'Looking at other sessions',
    askList: 'Look at your other sessions?',
    askRead: 'Read “{{target}}”, which belongs to another project?',
    otherProjects: 'Also at those of other projects',
    looked_one: 'looked at other sessions',
    looked_other: 'looked at other sessions {{count}} times',
    prompted: '“{{title}}” asks: {{text}}',
  },
}

type SessionToolTexts = typeof en

/**
 * Must have the same keys as English, plural forms included, or the type check fails. The order of
 * words is free, as in the count of `written_other`, but the names in braces are not.
 */
const es: SessionToolTexts = {
  sessionTools: {
    create: 'Iniciando una sesión',
    askCreate: '¿Iniciar una sesión en {{target}}?',
    copy: 'En una copia del proyecto, en una rama propia',
    copyOf: 'En una copia de «{{branch}}», en una rama propia',
    created_one: 'inició una sesión',
    created_other: 'inició {{count}} sesiones',
    write: 'Escribiendo a otra sesión',
    askPrompt: '¿Dar una tarea a «{{target}}»?',
    askSend: '¿Dejar un mensaje para «{{target}}»?',
    written_one: 'escribió a otra sesión',
    written_other: 'escribió {{count}} veces a otras sesiones',
    look: 'Mirando otras sesiones',
    askList: '¿Mirar tus otras sesiones?',
    askRead: '¿Leer «{{target}}», que es de otro proyecto?',
    otherProjects: 'También las de otros proyectos',
    looked_one: 'miró otras sesiones',
    looked_other: 'miró {{count}} veces otras sesiones',
    prompted: '«{{title}}» pide: {{text}}',
  },
}

export default { en, es }

/**
 * Makes the keys known to the i18n module's types, so that a misspelt one is found when the code
 * is checked.
 */
declare module '../../i18n/index.ts' {
  interface Texts extends SessionToolTexts {}
}
