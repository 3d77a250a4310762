/**
 * Holds the mailbox texts in English and Spanish, with the English object setting the shape that
 * the Spanish one must have.
 */
const en = {
  mailbox: {
    command: 'Send to another session',
    done: 'Done',
    from: 'From “{{title}}”: {{text}}',
    fromGone: 'From a deleted session: {{text}}',
    hint: 'The text waits there above the composer. Its agent gets it when it is used in a message.',
    notMarked: 'The message is still there',
    rateLimit: 'This session has sent too many messages. Wait a minute.',
    send: 'Send',
    sent: 'Sent to “{{title}}”',
    target: 'Session',
    text: 'Message',
    use: 'Use',
  },
}

/**
 * A missing key is a type error here, but placeholders such as {{title}} are plain text to the
 * compiler and must be kept by hand.
 */
const es: typeof en = {
  mailbox: {
    command: 'Enviar a otra sesión',
    done: 'Listo',
    from: 'De «{{title}}»: {{text}}',
    fromGone: 'De una sesión eliminada: {{text}}',
    hint: 'El texto espera allí, encima del cuadro de mensaje. Su agente lo recibe cuando se usa en un mensaje.',
    notMarked: 'El mensaje sigue ahí',
    rateLimit: 'Esta sesión ha enviado demasiados mensajes. Espera un minuto.',
    send: 'Enviar',
    sent: 'Enviado a «{{title}}»',
    target: 'Sesión',
    text: 'Mensaje',
    use: 'Usar',
  },
}

/**
 * Merges these keys into the shared Texts interface, so that they are known to the types there.
 */
declare module '../../i18n/index.ts' {
  interface Texts extends Readonly<typeof en> {}
}

export default { en, es }
