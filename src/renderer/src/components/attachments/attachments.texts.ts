const en = {
  attachments: {
    actionRead: 'Reading what is kept of a long output',
    read: 'read kept outputs',
  },
}

const es: typeof en = {
  attachments: {
    actionRead: 'Leyendo lo guardado de una salida larga',
    read: 'leyó salidas guardadas',
  },
}

export default { en, es }

type AttachmentTexts = typeof en
declare module '../../i18n/index.ts' {
  interface Texts extends AttachmentTexts {}
}
