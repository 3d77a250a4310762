/**
 * Holds the attachment texts in English and Spanish and adds their shape to the app's type of
 * texts. The English object sets that shape, so a Spanish object that lacks a key does not
 * compile.
 */
const en = {
  attachments: {
    actionRead: 'Reading an attachment',
    questionRead: 'Read an attachment?',
    read: 'read attachments',
    notForgotten: 'Files for a deleted session are still on this computer',
    changed: 'The file has changed since you chose it. Attach it again.',
    uploadMissing: 'The file is no longer on its way. Attach it again.',
  },
}

const es: typeof en = {
  attachments: {
    actionRead: 'Leyendo un adjunto',
    questionRead: '¿Leer un adjunto?',
    read: 'leyó adjuntos',
    notForgotten: 'En este equipo quedan archivos para una sesión borrada',
    changed: 'El archivo ha cambiado desde que lo elegiste. Adjúntalo otra vez.',
    uploadMissing: 'El archivo ya no está en camino. Adjúntalo otra vez.',
  },
}

export default { en, es }

type AttachmentTexts = typeof en
/**
 * This merge exists for the type checker only; the texts themselves leave through the default
 * export.
 */
declare module '../../i18n/index.ts' {
  interface Texts extends AttachmentTexts {}
}
