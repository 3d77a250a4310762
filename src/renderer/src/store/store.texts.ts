/**
 * The messages shown when a setting cannot be saved, in English and Spanish. The English object
 * sets the shape for both the translation and the types.
 */
const en = {
  config: {
    saveFailedTitle: 'The setting was not saved',
    saveFailedBody: '“{{key}}” could not be written. Its previous value is back.',
    saveFailedLocalOnly: 'Settings can only be changed on the desktop.',
    refused: '“{{key}}” cannot have this value. Its previous value is back.',
    managed: 'Your organization manages “{{key}}”. It cannot be changed on this computer.',
  },
}

/**
 * `typeof en` makes the compiler report a missing key. The placeholder `{{key}}` must keep its
 * name in each language.
 */
const es: typeof en = {
  config: {
    saveFailedTitle: 'El ajuste no se ha guardado',
    saveFailedBody: 'No se ha podido escribir «{{key}}». Se mantiene su valor anterior.',
    saveFailedLocalOnly: 'Los ajustes solo se pueden cambiar en el escritorio.',
    refused: '«{{key}}» no puede tener este valor. Se mantiene el anterior.',
    managed: 'Tu organización gestiona «{{key}}». No se puede cambiar en este equipo.',
  },
}

export default { en, es }

type StoreTexts = typeof en
/**
 * Merges these keys into the `Texts` interface of the i18n module.
 */
declare module '../i18n/index.ts' {
  interface Texts extends StoreTexts {}
}
