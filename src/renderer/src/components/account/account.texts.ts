/*
 * Holds the account texts in English and Spanish, merges the permission texts into each language,
 * and makes the account keys known to the type of all texts.
 */
import { permissionTexts } from '@loomdesk/access'

const en = {
  accountFailure: {
    address: 'The setting “{{key}}” is not the address of a service: {{address}}',
    noPort: 'The answer of Google can’t arrive, because other programs use the ports {{ports}}.',
    unreadable: 'The account service has answered something that LoomDesk does not understand.',
  },
  forbidden: {
    permission: 'Your role in the organisation does not include this: $t({{descriptionKey}}).',
  },
}

/**
 * Typed after the English object, so a missing key fails to compile. Placeholders such as
 * {{ports}} are plain string content, which the compiler does not compare.
 */
const es: typeof en = {
  accountFailure: {
    address: 'El ajuste «{{key}}» no es la dirección de un servicio: {{address}}',
    noPort: 'La respuesta de Google no puede llegar, porque otros programas usan los puertos {{ports}}.',
    unreadable: 'El servicio de cuentas ha respondido algo que LoomDesk no entiende.',
  },
  forbidden: {
    permission: 'Tu rol en la organización no incluye esto: $t({{descriptionKey}}).',
  },
}

export default { en: { ...en, ...permissionTexts.en }, es: { ...es, ...permissionTexts.es } }

type AccountTexts = typeof en
/**
 * Merges into the existing interface, and adds only the keys of `en`.
 */
declare module '../../i18n/index.ts' {
  interface Texts extends AccountTexts {}
}
