/**
 * Gives the English and Spanish wording for the opening of an automation's run, with a `name`
 * placeholder.
 */
const en = {
  automationRun: {
    opening: 'Automation: {{name}}',
  },
}

const es: typeof en = {
  automationRun: {
    opening: 'Automatización: {{name}}',
  },
}

export default { en, es }

type RunTexts = typeof en
declare module '../../i18n/index.ts' {
  interface Texts extends RunTexts {}
}
