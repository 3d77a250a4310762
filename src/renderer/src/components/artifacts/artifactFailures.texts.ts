/**
 * Holds the English and Spanish sentences for failures around artifacts, designs and their groups,
 * and adds their keys to the app's text type. The English object sets the shape, the Spanish one
 * is checked against it, and both leave as the default export under their language codes. Names,
 * paths and reasons are filled in where double braces stand.
 */
const en = {
  artifactFailures: {
    request: 'What the agent asked for does not fit together. Nothing has changed.',
    package: '“{{name}}” can’t be used: {{reason}}',
    notRead: '“{{path}}” can’t be read: {{reason}}',
    notCreated: '“{{path}}” can’t be created: {{reason}}',
    copy: '“{{name}}” is a copy of “{{original}}”.',
    notFile: '“{{name}}” is no ordinary file.',
    tooLarge: '“{{name}}” is too large.',
    noDesign: 'This design no longer exists.',
    noArtifact: 'This artifact is no longer here.',
    noExport: '“{{name}}” is no longer here. Export the artifact again.',
    noFolder: 'The folder of these artifacts is not there.',
    noProject: 'This session belongs to no project.',
    noSession: 'This artifact comes from no session.',
    noCategory: 'This group no longer exists.',
    categories: 'The groups can’t be read. Look at {{path}}.',
    categoryName: 'A group needs a name.',
    categoryExists: 'There is already a group “{{name}}”.',
    notAllowed: 'This can’t be done with “{{title}}” from here.',
    notExported: '“{{title}}” can’t be exported: {{reason}}',
    artifactChanged: '“{{title}}” has changed in the meantime. Look at it again first.',
    designChanged: 'The design has changed in the meantime. Look at it again first.',
    notOpen: 'This file is no longer open. Ask the agent to open it again.',
    movedFile: 'This file now leads elsewhere. Ask the agent to open it again.',
    protected: {
      artifacts: '“{{name}}” belongs to the artifacts and can’t be changed as a file.',
      designs: '“{{name}}” is a design and can’t be changed as a file.',
    },
    noScope: {
      folder: 'This design knows no folder.',
      project: 'This design knows no project.',
      session: 'This design knows no session.',
    },
  },
}

/**
 * The type makes a missing or misspelled key a compile error. It sees each value merely as a
 * string, so the placeholders are not checked: {{name}}, {{path}} and {{reason}} must be spelled
 * as in English, or the value will not be filled in.
 */
const es: typeof en = {
  artifactFailures: {
    request: 'Lo que pidió el agente no encaja. No ha cambiado nada.',
    package: '«{{name}}» no se puede usar: {{reason}}',
    notRead: 'No se puede leer «{{path}}»: {{reason}}',
    notCreated: 'No se puede crear «{{path}}»: {{reason}}',
    copy: '«{{name}}» es una copia de «{{original}}».',
    notFile: '«{{name}}» no es un archivo normal.',
    tooLarge: '«{{name}}» es demasiado grande.',
    noDesign: 'Este diseño ya no existe.',
    noArtifact: 'Este artefacto ya no está aquí.',
    noExport: '«{{name}}» ya no está aquí. Exporta el artefacto otra vez.',
    noFolder: 'La carpeta de estos artefactos no está.',
    noProject: 'Esta sesión no es de ningún proyecto.',
    noSession: 'Este artefacto no viene de ninguna sesión.',
    noCategory: 'Este grupo ya no existe.',
    categories: 'No se pueden leer los grupos. Mira {{path}}.',
    categoryName: 'Un grupo necesita un nombre.',
    categoryExists: 'Ya hay un grupo «{{name}}».',
    notAllowed: 'Desde aquí no se puede hacer esto con «{{title}}».',
    notExported: 'No se puede exportar «{{title}}»: {{reason}}',
    artifactChanged: '«{{title}}» ha cambiado mientras tanto. Vuelve a mirarlo antes.',
    designChanged: 'El diseño ha cambiado mientras tanto. Vuelve a mirarlo antes.',
    notOpen: 'Este archivo ya no está abierto. Pide al agente que lo abra otra vez.',
    movedFile: 'Este archivo lleva ahora a otro sitio. Pide al agente que lo abra otra vez.',
    protected: {
      artifacts: '«{{name}}» es de los artefactos y no se cambia como archivo.',
      designs: '«{{name}}» es un diseño y no se cambia como archivo.',
    },
    noScope: {
      folder: 'Este diseño no conoce ninguna carpeta.',
      project: 'Este diseño no conoce ningún proyecto.',
      session: 'Este diseño no conoce ninguna sesión.',
    },
  },
}

/**
 * The keys of this object are the language codes, so a further language needs its own object of
 * the same type and an entry here.
 */
export default { en, es }

/**
 * An interface can extend a named type but not a typeof expression, hence this alias. It follows
 * the English object, so new keys reach the merged type without a second edit.
 */
type ArtifactFailureTexts = typeof en
/**
 * Merges into the module's existing Texts interface and emits no code. The path has to resolve to
 * the module that declares Texts, so it must change if either file moves.
 */
declare module '../../i18n/index.ts' {
  // The body stays empty because the keys come from the extended type. Another file that adds the
  // same top-level key with a different shape would cause a type error.
  interface Texts extends ArtifactFailureTexts {}
}
