const en = {
  instructions: {
    title: 'What agents are told',
    global: 'For every agent',
    globalHint: 'It goes with each request, in all projects.',
    globalPlaceholder: 'For example: answer briefly, and never commit without asking.',
    rules: 'Rules',
    rulesHint:
      'Agents keep to what stands in “AGENTS.md”, in “CLAUDE.md” and in “.tarvo/rules” of the project. Your own rules for all projects lie in “.tarvo” in your home folder.',
    ofProject: 'In the project',
    own: 'Yours',
    disabled: 'Off',
    problems: {
      outside: 'Does not count: it leads out of the project.',
      large: 'Does not count: it is larger than {{detail}}.',
      many: 'There are too many files here. Some of them do not count.',
      unreadable: 'This version does not count: {{detail}}',
    },
  },
}

const es: typeof en = {
  instructions: {
    title: 'Lo que se dice a los agentes',
    global: 'Para todos los agentes',
    globalHint: 'Va con cada petición, en todos los proyectos.',
    globalPlaceholder: 'Por ejemplo: responde con brevedad y nunca hagas un commit sin preguntar.',
    rules: 'Reglas',
    rulesHint:
      'Los agentes siguen lo que pone en «AGENTS.md», en «CLAUDE.md» y en «.tarvo/rules» del proyecto. Tus reglas para todos los proyectos están en «.tarvo», en tu carpeta personal.',
    ofProject: 'En el proyecto',
    own: 'Tuyas',
    disabled: 'Desactivada',
    problems: {
      outside: 'No cuenta: lleva fuera del proyecto.',
      large: 'No cuenta: ocupa más de {{detail}}.',
      many: 'Aquí hay demasiados archivos. Algunos no cuentan.',
      unreadable: 'Esta versión no cuenta: {{detail}}',
    },
  },
}

export default { en, es }

type InstructionsTexts = typeof en
declare module '../../i18n/index.ts' {
  interface Texts extends InstructionsTexts {}
}
