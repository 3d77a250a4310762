/**
 * Holds the English and Spanish texts for the tools that deal with conversations of other
 * programs, and adds their keys to the shared Texts type. The questions with {{target}} name one
 * conversation, while askList has no such place because it asks about all of them. The finished
 * texts come in a _one and an _other form, chosen by count.
 */
const en = {
  externalSessions: {
    import: 'Importing a conversation',
    askImport: 'Go on with “{{target}}” in a session here?',
    imported_one: 'imported a conversation',
    imported_other: 'imported {{count}} conversations',
    write: 'Writing to another program’s agent',
    askWrite: 'Continue “{{target}}” with this message?',
    written_one: 'wrote to another program’s agent',
    written_other: 'wrote to other programs’ agents {{count}} times',
    look: 'Looking at conversations with other programs',
    askList: 'Look at all your conversations with Claude Code and Codex?',
    askRead: 'Read “{{target}}”, a conversation with another program?',
    looked_one: 'looked at conversations with other programs',
    looked_other: 'looked at conversations with other programs {{count}} times',
  },
}

/**
 * Taken from the English object, so a key added there must also be given in Spanish before the
 * types agree.
 */
type ExternalSessionTexts = typeof en

const es: ExternalSessionTexts = {
  externalSessions: {
    import: 'Importando una conversación',
    askImport: '¿Continuar «{{target}}» en una sesión de aquí?',
    imported_one: 'importó una conversación',
    imported_other: 'importó {{count}} conversaciones',
    write: 'Escribiendo al agente de otro programa',
    askWrite: '¿Continuar «{{target}}» con este mensaje?',
    written_one: 'escribió al agente de otro programa',
    written_other: 'escribió {{count}} veces a agentes de otros programas',
    look: 'Mirando conversaciones con otros programas',
    askList: '¿Mirar todas tus conversaciones con Claude Code y Codex?',
    askRead: '¿Leer «{{target}}», una conversación con otro programa?',
    looked_one: 'miró conversaciones con otros programas',
    looked_other: 'miró {{count}} veces conversaciones con otros programas',
  },
}

export default { en, es }

declare module '../../i18n/index.ts' {
  // Merges into the interface of the i18n module. This exists for the type checker alone and adds
  // no text at run time.
  interface Texts extends ExternalSessionTexts {}
}
