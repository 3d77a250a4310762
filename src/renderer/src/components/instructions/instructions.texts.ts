/**
 * Holds the texts of the instructions area in English and Spanish and makes their keys known to
 * the type checker. The English object sets the shape: the Spanish one is typed after it, and the
 * Texts interface of the i18n module is extended with it. Components reach a text by its path,
 * such as "instructions.ofProject". Some paths are put together at run time, as SourceList does
 * with the reason of a problem, so renaming a key under problems has to go along with the reasons
 * themselves.
 */
const en = {
  instructions: {
    title: 'What agents are told',
    command: 'Instructions, skills and commands',
    global: 'For every agent',
    globalHint: 'It goes with each request, in all projects.',
    globalPlaceholder: 'For example: answer briefly, and never commit without asking.',
    rules: 'Rules',
    rulesHint:
      'Agents keep to what stands in “AGENTS.md”, in “CLAUDE.md” and in “.tarvo/rules” of the project. Your own rules for all projects lie in “.tarvo” in your home folder.',
    ofProject: 'In the project',
    own: 'Yours',
    managed: 'Part of the application',
    disabled: 'Off',
    commands: 'Skills and commands',
    commandsTitle: 'Behind a slash',
    commandsHint:
      'Type “/” and a name to have an agent work that way. Agents also take up skills by themselves. Skills lie in “.tarvo/skills”, “.agents/skills” and “.claude/skills”, commands in “.tarvo/workflows”, of the project and of your home folder.',
    hidden: 'Not used: there is another one of this name.',
    switchFailed: 'The skill stays as it was',
    missingTools:
      'Skill "/{{name}}" cannot run because these required tools are unavailable: {{tools}}. Enable or install the capability that provides them, then retry the skill.',
    actionSkill: 'Taking up a skill',
    usedSkill_one: 'took up a skill',
    usedSkill_other: 'took up {{count}} skills',
    problems: {
      outside: 'Does not count: it leads out of the project.',
      large: 'Does not count: it is larger than {{detail}}.',
      together: 'Does not count: all rules of a project together may take {{detail}}.',
      many: 'There are too many files here. Some of them do not count.',
      unreadable: 'This version does not count: {{detail}}',
      noFile: 'Never runs: it is a link, and no file of its own.',
      windows: 'Runs on Windows only.',
    },
  },
}

/**
 * "typeof en" makes a missing or misspelled key a type error. The values are plain strings to the
 * checker, so it does not notice a changed placeholder: names such as {{detail}}, {{tools}} and
 * {{count}} must be kept by hand exactly as in English. The endings _one and _other are i18next's
 * plural forms, picked by count: 1 gives "recurrió a una habilidad", 3 gives "recurrió a 3
 * habilidades".
 */
const es: typeof en = {
  instructions: {
    title: 'Lo que se dice a los agentes',
    command: 'Instrucciones, habilidades y comandos',
    global: 'Para todos los agentes',
    globalHint: 'Va con cada petición, en todos los proyectos.',
    globalPlaceholder: 'Por ejemplo: responde con brevedad y nunca hagas un commit sin preguntar.',
    rules: 'Reglas',
    rulesHint:
      'Los agentes siguen lo que pone en «AGENTS.md», en «CLAUDE.md» y en «.tarvo/rules» del proyecto. Tus reglas para todos los proyectos están en «.tarvo», en tu carpeta personal.',
    ofProject: 'En el proyecto',
    own: 'En tu carpeta personal',
    managed: 'De la aplicación',
    disabled: 'Desactivada',
    commands: 'Habilidades y comandos',
    commandsTitle: 'Con una barra delante',
    commandsHint:
      'Escribe «/» y un nombre para que un agente trabaje así. Los agentes también recurren a las habilidades por sí mismos. Las habilidades están en «.tarvo/skills», «.agents/skills» y «.claude/skills», los comandos en «.tarvo/workflows», del proyecto y de tu carpeta personal.',
    hidden: 'No se usa: hay otra con este nombre.',
    switchFailed: 'La habilidad sigue como estaba',
    missingTools:
      'La habilidad «/{{name}}» no puede empezar porque faltan herramientas que necesita: {{tools}}. Activa o instala lo que las ofrece y vuelve a intentarlo.',
    actionSkill: 'Recurriendo a una habilidad',
    usedSkill_one: 'recurrió a una habilidad',
    usedSkill_other: 'recurrió a {{count}} habilidades',
    problems: {
      outside: 'No cuenta: lleva fuera del proyecto.',
      large: 'No cuenta: ocupa más de {{detail}}.',
      together: 'No cuenta: todas las reglas de un proyecto pueden ocupar {{detail}} en total.',
      many: 'Aquí hay demasiados archivos. Algunos no cuentan.',
      unreadable: 'Esta versión no cuenta: {{detail}}',
      noFile: 'No se ejecuta nunca: es un enlace, y no un archivo propio.',
      windows: 'Solo se ejecuta en Windows.',
    },
  },
}

export default { en, es }

/**
 * An interface can extend a named type but not a bare "typeof en", so the alias is needed.
 */
type InstructionsTexts = typeof en
/**
 * Declaration merging: this adds to the interface of the i18n module and does not replace it. It
 * has no effect at run time, where the texts travel through the default export.
 */
declare module '../../i18n/index.ts' {
  // The body is empty because the keys come from the extended type. Several text files extend the
  // same interface, so each needs a top-level key of its own, here "instructions"; two different
  // shapes under one key would clash.
  interface Texts extends InstructionsTexts {}
}
