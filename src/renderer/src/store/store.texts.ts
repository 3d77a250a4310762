const en = {
  config: {
    saveFailedTitle: 'The setting was not saved',
    saveFailedBody: '“{{key}}” could not be written. Its previous value is back.',
    saveFailedLocalOnly: 'Settings can only be changed on the desktop.',
  },
}

const es: typeof en = {
  config: {
    saveFailedTitle: 'El ajuste no se ha guardado',
    saveFailedBody: 'No se ha podido escribir «{{key}}». Se mantiene su valor anterior.',
    saveFailedLocalOnly: 'Los ajustes solo se pueden cambiar en el escritorio.',
  },
}

export default { en, es }

type StoreTexts = typeof en
declare module '../i18n/index.ts' {
  interface Texts extends StoreTexts {}
}
