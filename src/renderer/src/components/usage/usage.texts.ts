/**
 * Holds the texts about usage in English and Spanish and makes their keys known to the app's typed
 * translations. The English object is the model: the Spanish one and the type merged into `Texts`
 * both derive from it. A new text therefore starts in `en`, and the compiler then asks for it in
 * `es`.
 */
const en = {
  usage: {
    open: 'Usage',
    openAt: 'Usage: {{percent}}% of a limit',
    limits: 'Limits',
    plan: 'Plan',
    notAvailable: 'Nothing is known of its limits yet.',
    balance: 'Balance',
    resetsIn: 'resets in {{time}}',
    windows: {
      '5h': '5h window',
      week: 'Weekly window',
      requests: 'Requests',
      tokens: 'Tokens',
      'input-tokens': 'Input tokens',
      'output-tokens': 'Output tokens',
      'retry-after': 'Too many requests',
    },
    session: 'This session',
    sessionTokens: '{{tokens}} tok',
    priceUnknown: 'price not known',
    spentOf: '{{spent}} of {{limit}}',
    spendLimit: 'Spend limit',
    spendLimitHint: 'In US dollars. Once it is reached, no message is sent.',
    noSpendLimit: 'None',
    spendLimitInvalid: 'Enter an amount above 0, or nothing for no limit.',
  },
}

/**
 * The annotation makes a missing or misspelt key a compile error. It doesn't check the
 * placeholders, so names such as {{percent}} must be kept by hand.
 */
const es: typeof en = {
  usage: {
    open: 'Consumo',
    openAt: 'Consumo: {{percent}} % de un límite',
    limits: 'Límites',
    plan: 'Plan',
    notAvailable: 'Aún no se sabe nada de sus límites.',
    balance: 'Saldo',
    resetsIn: 'se renueva en {{time}}',
    windows: {
      '5h': 'Ventana de 5 h',
      week: 'Ventana semanal',
      requests: 'Peticiones',
      tokens: 'Tokens',
      'input-tokens': 'Tokens de entrada',
      'output-tokens': 'Tokens de salida',
      'retry-after': 'Demasiadas peticiones',
    },
    session: 'Esta sesión',
    sessionTokens: '{{tokens}} tok',
    priceUnknown: 'precio desconocido',
    spentOf: '{{spent}} de {{limit}}',
    spendLimit: 'Límite de gasto',
    spendLimitHint: 'En dólares. Cuando se alcanza, no se envía ningún mensaje.',
    noSpendLimit: 'Ninguno',
    spendLimitInvalid: 'Escribe un importe mayor que 0, o nada para no tener límite.',
  },
}

export default { en, es }

type UsageTexts = typeof en
declare module '../../i18n/index.ts' {
  // Merges these keys into the `Texts` interface of the i18n module. This exists for the compiler
  // only and adds nothing at run time.
  interface Texts extends UsageTexts {}
}
