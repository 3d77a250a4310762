/**
 * Holds the card's wording in English and Spanish. `es` is typed by `en`, so a key missing from it
 * fails to compile, and the module augmentation adds the same keys to `Texts`.
 */
const en = {
  background: {
    title: 'Background',
    keepRunning: 'Keep running when I close the window',
    keepRunningHint: 'Your agents work on, and an icon in the panel brings the window back.',
    openAtLogin: 'Start when I log in',
  },
}

const es: typeof en = {
  background: {
    title: 'Segundo plano',
    keepRunning: 'Seguir en marcha al cerrar la ventana',
    keepRunningHint: 'Tus agentes siguen trabajando, y un icono del panel vuelve a abrir la ventana.',
    openAtLogin: 'Abrir al iniciar sesión en el sistema',
  },
}

export default { en, es }

type BackgroundTexts = typeof en
declare module '../../i18n/index.ts' {
  interface Texts extends BackgroundTexts {}
}
