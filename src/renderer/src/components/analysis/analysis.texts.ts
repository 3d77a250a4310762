/**
 * Holds the wording of the code analysis card in English and Spanish. The English object gives the
 * type for both the Spanish one and the keys known to i18n.
 */
const en = {
  analysis: {
    title: 'Code analysis',
    hint: 'Agents hear of the type errors in files that they have changed, and look up where something is declared or used.',
    typescript: 'Errors, declarations and usages, with TypeScript {{version}}',
    others: 'Other languages',
    declarations: 'Declarations',
    off: 'At rest',
    ready: 'Ready',
    working: 'At work',
    failed: 'The last question could not be answered: {{reason}}',
  },
}

/**
 * Must have the same keys as `en` to compile; {{version}} and {{reason}} are not checked and have
 * to be kept by hand.
 */
const es: typeof en = {
  analysis: {
    title: 'Análisis del código',
    hint: 'Los agentes conocen los errores de tipos en los archivos que han cambiado, y buscan dónde se declara o se usa algo.',
    typescript: 'Errores, declaraciones y usos, con TypeScript {{version}}',
    others: 'Otros lenguajes',
    declarations: 'Declaraciones',
    off: 'En reposo',
    ready: 'Listo',
    working: 'Trabajando',
    failed: 'La última consulta no se ha podido responder: {{reason}}',
  },
}

export default { en, es }

type AnalysisTexts = typeof en
/**
 * Makes the analysis keys known to the i18n module.
 */
declare module '../../i18n/index.ts' {
  interface Texts extends AnalysisTexts {}
}
