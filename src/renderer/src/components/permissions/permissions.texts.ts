/**
 * Holds the texts of the permission settings, of faulty path rules and of refusals to automations,
 * in English and Spanish. `en` is the model: its type binds `es` and, through the module
 * declaration at the end, also becomes part of the `Texts` of the i18n module. Names in double
 * braces are filled by the caller, as RiskClassifierSwitch does with `mode`. Words such as
 * “denegar” and “Leer” stay Spanish even here, since they are the syntax of a rule and not prose.
 * The keys `estricto`, `normal` and `confiado` are values of a scope's `quick`, so renaming one
 * parts it from its data.
 */
const en = {
  automationRefusal: {
    ended: 'No automation works in this session any more.',
    files: 'Nobody knows which files it would touch.',
    person: '“{{tool}}” needs your yes, and automations run without you.',
    rule: 'One of your rules forbids this command.',
    secrets: '“{{tool}}” deals with secrets, so automations do not use it.',
    tool: '“{{tool}}” is not among the tools of the automation.',
  },
  pathRule: {
    action: '“permitir”, “preguntar” or “denegar” has to stand in front.',
    empty: 'The path is missing.',
    form: 'A rule looks like “denegar Leer(/folder/**)”.',
    kind: '“Leer”, “Escribir” or “Todo” has to stand before the path.',
    relative: 'The path has to begin at the root of the disk.',
  },
  permissions: {
    selectSession: 'Open a session to see which files its agents may touch, and what you have allowed in its project.',

    newSessions: 'New sessions',
    firstMode: 'Mode in which they begin',

    unasked: 'What agents do unasked',
    classifier: 'Have a model check it first',
    classifierHint:
      'What is clearly harmless runs, and you are asked about the rest. Each step takes longer and costs a little more. It does not apply to “{{mode}}”.',

    files: 'Access to files',
    outside: 'Outside the project',
    quick: { estricto: 'Strict', normal: 'Normal', confiado: 'Permissive' },
    quickHint: {
      estricto: 'Agents touch nothing outside the project.',
      normal: 'Agents ask before they touch anything outside the project.',
      confiado: 'Agents read everywhere, and ask before they change anything outside the project.',
    },
    quickCustom: 'None of these describes this session’s access, because rules of yours or of the project change it.',
    scopeOf: 'What agents of “{{session}}” may touch',
    access: { read: 'reading', write: 'writing', all: 'reading and writing' },
    actions: { allow: '{{access}} allowed', ask: 'asks before {{access}}', deny: '{{access}} refused' },
    ruleError: '“{{rule}}” does not count: {{message}}',
    projectRules: 'Rules that the project brings along',
    projectRulesHint: 'They open more than the project’s own folder, so they count only once you trust them.',
    projectRulesTrusted: 'You trust them. They count until their file changes.',
    trust: 'Trust these rules',
    distrust: 'Stop trusting them',
    trustFailed: 'The rules stay as they were',

    allowed: 'Always allowed in {{project}}',
    allowedNothing: 'Nothing yet. What you answer with “Always” is listed here.',
    allowedInSession: 'Allowed in this session',
    allowedNothingInSession:
      'Nothing yet. What you answer with “This session” is listed here, until you stop the agent or close LoomDesk.',
    steps: 'steps of {{tool}} that you have confirmed',
    revoke: 'Take back',
    revokeOf: 'Take back: {{what}}',
    revokeFailed: 'It is still allowed',

    planAgents: 'Agents that share a plan',
    planCopies: 'Each works in a copy of the repository',
    planCopiesHint:
      'Their work comes to your branch once another agent has reviewed it. Otherwise they all work in the folder of the session.',
    planCopiesOldGit: 'This needs git 2.39 or newer. Until you update it, they all work in the folder of the session.',

    commands: 'Commands',
    allowedCommands: 'Run without asking',
    allowedCommandsHint:
      'A rule covers all options behind it: “npm test” also allows “npm test -- --update”. It counts in every project.',
    deniedCommands: 'Never run',
    deniedCommandsHint:
      'These rules stop mistakes, not intent: an agent that wants to can write the same command another way.',
    addCommand: 'Add a command, then press Enter',
    removeCommand: 'Remove “{{rule}}”',
  },
}

/**
 * The annotation makes the compiler ask for each key of `en` and refuse others, at every depth. It
 * sees the values merely as strings, though, so a misspelt placeholder goes unnoticed and has to
 * be compared by hand. Whole phrases are templates because the order of words may differ: with
 * `access.write`, `actions.deny` gives “writing refused” in English and “impide escribir” in
 * Spanish. Joining the parts in code would fix one order for both languages.
 */
const es: typeof en = {
  automationRefusal: {
    ended: 'Ninguna automatización trabaja ya en esta sesión.',
    files: 'No se sabe qué archivos tocaría.',
    person: '«{{tool}}» necesita tu sí, y las automatizaciones se ejecutan sin ti.',
    rule: 'Una de tus reglas prohíbe este comando.',
    secrets: '«{{tool}}» trata con secretos, así que las automatizaciones no la usan.',
    tool: '«{{tool}}» no está entre las herramientas de la automatización.',
  },
  pathRule: {
    action: 'Delante tiene que decir «permitir», «preguntar» o «denegar».',
    empty: 'Falta la ruta.',
    form: 'Una regla tiene esta forma: «denegar Leer(/carpeta/**)».',
    kind: 'Antes de la ruta tiene que decir «Leer», «Escribir» o «Todo».',
    relative: 'La ruta tiene que empezar en la raíz del disco.',
  },
  permissions: {
    selectSession:
      'Abre una sesión para ver qué archivos pueden tocar sus agentes y qué has permitido siempre en su proyecto.',

    newSessions: 'Sesiones nuevas',
    firstMode: 'Modo en que empiezan',

    unasked: 'Lo que hacen los agentes sin preguntar',
    classifier: 'Un modelo lo comprueba antes',
    classifierHint:
      'Lo claramente inofensivo sigue adelante y por lo demás se te pregunta. Cada paso tarda más y cuesta un poco más. No se aplica a «{{mode}}».',

    files: 'Acceso a los archivos',
    outside: 'Fuera del proyecto',
    quick: { estricto: 'Estricto', normal: 'Normal', confiado: 'Confiado' },
    quickHint: {
      estricto: 'Los agentes no tocan nada fuera del proyecto.',
      normal: 'Los agentes preguntan antes de tocar algo fuera del proyecto.',
      confiado: 'Los agentes leen en todas partes y preguntan antes de cambiar algo fuera del proyecto.',
    },
    quickCustom:
      'Ninguna de estas opciones describe el acceso de esta sesión, porque lo cambian reglas tuyas o del proyecto.',
    scopeOf: 'Lo que pueden tocar los agentes de «{{session}}»',
    access: { read: 'leer', write: 'escribir', all: 'leer y escribir' },
    actions: { allow: 'permite {{access}}', ask: 'pregunta antes de {{access}}', deny: 'impide {{access}}' },
    ruleError: '«{{rule}}» no cuenta: {{message}}',
    projectRules: 'Reglas que trae el proyecto',
    projectRulesHint: 'Abren más que la carpeta del proyecto, así que solo cuentan cuando confías en ellas.',
    projectRulesTrusted: 'Confías en ellas. Cuentan hasta que cambie su archivo.',
    trust: 'Confiar en estas reglas',
    distrust: 'Dejar de confiar en ellas',
    trustFailed: 'Las reglas siguen como estaban',

    allowed: 'Siempre permitido en {{project}}',
    allowedNothing: 'Nada todavía. Lo que respondas con «Siempre» aparece aquí.',
    allowedInSession: 'Permitido en esta sesión',
    allowedNothingInSession:
      'Nada todavía. Lo que respondas con «Esta sesión» aparece aquí, hasta que detengas al agente o cierres LoomDesk.',
    steps: 'los pasos de {{tool}} que has confirmado',
    revoke: 'Retirar',
    revokeOf: 'Retirar: {{what}}',
    revokeFailed: 'Sigue permitido',

    planAgents: 'Agentes que comparten un plan',
    planCopies: 'Cada uno trabaja en una copia del repositorio',
    planCopiesHint:
      'Su trabajo llega a tu rama cuando otro agente lo ha revisado. Si no, todos trabajan en la carpeta de la sesión.',
    planCopiesOldGit:
      'Hace falta git 2.39 o posterior. Hasta que lo actualices, todos trabajan en la carpeta de la sesión.',

    commands: 'Comandos',
    allowedCommands: 'Ejecutar sin preguntar',
    allowedCommandsHint:
      'Una regla cubre todas las opciones que siguen: «npm test» también permite «npm test -- --update». Cuenta en todos los proyectos.',
    deniedCommands: 'No ejecutar nunca',
    deniedCommandsHint:
      'Estas reglas evitan errores, no intenciones: un agente que quiera puede escribir el mismo comando de otra forma.',
    addCommand: 'Añade un comando y pulsa Intro',
    removeCommand: 'Quitar «{{rule}}»',
  },
}

/**
 * The names of the two exports are the language codes, and below them both have the same three
 * groups. A caller names a text by its path from there, such as `permissions.commands`, without
 * the language. The default export also makes this file a module, which the declaration below
 * relies on.
 */
export default { en, es }

/**
 * Derived from the object, so a text added to `en` is known to the type at once and no second list
 * has to be kept. `typeof` widens the literals to `string`; otherwise `es` could hold nothing but
 * the English words.
 */
type PermissionTexts = typeof en
/**
 * This merges the groups into the existing interface `Texts` instead of declaring a new module,
 * which works because this file has an export of its own and the path leads to the real module. It
 * has to be an interface, as a type alias cannot be merged. The body stays empty since everything
 * comes from `extends`. Should another file extend `Texts` with a group of the same name but
 * another type, the compiler reports a conflict, so the names of groups have to be unique across
 * the program.
 */
declare module '../../i18n/index.ts' {
  interface Texts extends PermissionTexts {}
}
