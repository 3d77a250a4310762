import { permissionTexts } from '@loomdesk/access'

const en = {
  forbidden: {
    permission: 'Your role in the organisation does not include this: $t({{descriptionKey}}).',
  },
}

const es: typeof en = {
  forbidden: {
    permission: 'Tu rol en la organización no incluye esto: $t({{descriptionKey}}).',
  },
}

export default { en: { ...en, ...permissionTexts.en }, es: { ...es, ...permissionTexts.es } }

type AccountTexts = typeof en
declare module '../../i18n/index.ts' {
  interface Texts extends AccountTexts {}
}
