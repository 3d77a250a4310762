const en = {
  artifactFailures: {
    package: '“{{name}}” can’t be used: {{reason}}',
    notRead: '“{{path}}” can’t be read: {{reason}}',
    notCreated: '“{{path}}” can’t be created: {{reason}}',
    notFile: '“{{name}}” is no ordinary file.',
    tooLarge: '“{{name}}” is too large.',
    noDesign: 'This design no longer exists.',
    designChanged: 'The design has changed in the meantime. Look at it again first.',
    noScope: {
      folder: 'This design knows no folder.',
      project: 'This design knows no project.',
      session: 'This design knows no session.',
    },
  },
}

const es: typeof en = {
  artifactFailures: {
    package: '«{{name}}» no se puede usar: {{reason}}',
    notRead: 'No se puede leer «{{path}}»: {{reason}}',
    notCreated: 'No se puede crear «{{path}}»: {{reason}}',
    notFile: '«{{name}}» no es un archivo normal.',
    tooLarge: '«{{name}}» es demasiado grande.',
    noDesign: 'Este diseño ya no existe.',
    designChanged: 'El diseño ha cambiado mientras tanto. Vuelve a mirarlo antes.',
    noScope: {
      folder: 'Este diseño no conoce ninguna carpeta.',
      project: 'Este diseño no conoce ningún proyecto.',
      session: 'Este diseño no conoce ninguna sesión.',
    },
  },
}

export default { en, es }

type ArtifactFailureTexts = typeof en
declare module '../../i18n/index.ts' {
  interface Texts extends ArtifactFailureTexts {}
}
