/**
 * Holds the English and Spanish texts for what can go wrong with profiles and their files. The
 * shape of `en` is the model: `es` has to match it, and the declaration at the end adds it to the
 * known text keys.
 */
const en = {
  profiles: {
    taken: {
      global: 'Another of your profiles already uses the file {{file}}. Pick another name.',
      project: 'Another profile of the project already uses the file {{file}}. Pick another name.',
    },
    noFileName: 'No file can have the name “{{name}}”. Pick another one.',
    noProject: 'Open a conversation of the project first.',
    gone: 'There is no profile at {{path}} any more.',
  },
  profileProblem: {
    yaml: 'Its head is no valid YAML: {{detail}}',
    noFrontmatter: 'It does not begin with a head between two lines of “---”.',
    notClosed: 'The line “---” is missing behind its head.',
    twoModels: 'It names models both in “models” and by itself. Keep only “models”.',
    noPrompt: 'The instructions for the agent are missing.',
    field: '“{{field}}” cannot be read: {{detail}}',
  },
}

/**
 * The type makes a missing or additional key an error, but it sees each text as a plain string.
 * Placeholders such as `{{file}}` must be kept equal by hand.
 */
const es: typeof en = {
  profiles: {
    taken: {
      global: 'Otro de tus perfiles ya usa el archivo {{file}}. Elige otro nombre.',
      project: 'Otro perfil del proyecto ya usa el archivo {{file}}. Elige otro nombre.',
    },
    noFileName: 'Ningún archivo puede llamarse «{{name}}». Elige otro nombre.',
    noProject: 'Abre antes una conversación del proyecto.',
    gone: 'Ya no hay ningún perfil en {{path}}.',
  },
  profileProblem: {
    yaml: 'Su cabecera no es YAML válido: {{detail}}',
    noFrontmatter: 'No empieza con una cabecera entre dos líneas «---».',
    notClosed: 'Falta la línea «---» tras la cabecera.',
    twoModels: 'Indica modelos en «models» y también aparte. Deja solo «models».',
    noPrompt: 'Faltan las instrucciones para el agente.',
    field: 'No se puede leer «{{field}}»: {{detail}}',
  },
}

type ProfileTexts = typeof en

export default { en, es }

/**
 * Merges into the interface `Texts` for type checking only. The texts themselves are passed on by
 * the default export.
 */
declare module '../../i18n/index.ts' {
  interface Texts extends ProfileTexts {}
}
