/**
 * Holds the card's texts in English and Spanish and adds their keys to the shared `Texts` type.
 * English sets the shape that Spanish has to follow. The entries under `results` are looked up by
 * the result of a test; `refused` has none, because the card then shows the message that came with
 * the answer.
 */
const en = {
  remoteHosts: {
    title: 'Remote machines',
    hint: 'Agents can run background jobs on them, over ssh and with the keys that you use yourself.',
    name: 'Name',
    namePlaceholder: 'Build server',
    host: 'Address',
    hostPlaceholder: 'ana@build.example.com',
    folder: 'Folder there',
    folderPlaceholder: '~/projects',
    add: 'Add a machine',
    test: 'Test',
    testing: 'Testing',
    testOf: 'Test {{name}}',
    remove: 'Remove {{name}}',
    removeTitle: 'Remove “{{name}}”?',
    removeHint: 'Nothing changes on the machine itself.',
    removeConfirm: 'Remove',
    failed: 'The machines could not be changed',
    results: {
      ready: 'Connects, and jobs can run there.',
      noTmux: 'Connects, but tmux is not installed there. Jobs need it.',
      timeout: 'The machine does not answer.',
    },
  },
}

/**
 * Typed by the English texts, so a key missing here fails the type check. The names in double
 * braces must stay as they are, since values are filled in by them.
 */
const es: typeof en = {
  remoteHosts: {
    title: 'Máquinas remotas',
    hint: 'Los agentes pueden ejecutar en ellas trabajos en segundo plano, por ssh y con tus propias claves.',
    name: 'Nombre',
    namePlaceholder: 'Servidor de compilación',
    host: 'Dirección',
    hostPlaceholder: 'ana@build.example.com',
    folder: 'Carpeta allí',
    folderPlaceholder: '~/proyectos',
    add: 'Añadir una máquina',
    test: 'Probar',
    testing: 'Probando',
    testOf: 'Probar {{name}}',
    remove: 'Quitar {{name}}',
    removeTitle: '¿Quitar «{{name}}»?',
    removeHint: 'En la propia máquina no cambia nada.',
    removeConfirm: 'Quitar',
    failed: 'No se han podido cambiar las máquinas',
    results: {
      ready: 'Conecta, y puede ejecutar trabajos.',
      noTmux: 'Conecta, pero no tiene tmux instalado. Los trabajos lo necesitan.',
      timeout: 'La máquina no responde.',
    },
  },
}

export default { en, es }

type RemoteHostTexts = typeof en
/**
 * Merges these keys into the interface of the i18n module, which lets `t` check them.
 */
declare module '../../i18n/index.ts' {
  interface Texts extends RemoteHostTexts {}
}
