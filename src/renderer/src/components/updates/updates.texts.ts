/**
 * Holds the English and Spanish wording about updates and adds its keys to the type of the
 * application's texts. The English object is the model: its shape types the Spanish one and is
 * then merged into Texts, so a key is added or renamed in English first and the type checker
 * points to what has to follow. Names in double braces, such as version, status and folder, are
 * places for values and have to read the same in both languages.
 */
const en = {
  updates: {
    downloading: 'Downloading the new version',
    available: 'New version found',
    restartToUpdate: 'Restart to update',
    version: 'Version {{version}}',
    installFailed: 'The new version was not installed',
    title: 'Updates',
    check: 'New versions',
    checkHint: 'They are looked for every six hours, and come by themselves.',
    checkNow: 'Check now',
    checking: 'Checking…',
    unsupported: 'This copy does not update itself.',
    noFeed: 'Nothing could be read where new versions are published.',
    isDownloading: 'Version {{version}} is being downloaded.',
    isDownloaded: 'Version {{version}} is ready. It starts with the next restart.',
    isAvailable: 'Version {{version}} has been found.',
    upToDate: 'Version {{version}} is the newest.',
    unreachable: 'The place where new versions are published cannot be reached.',
    feedFailed: 'The place where new versions are published answers with an error ({{status}}).',
    feedUnreadable: 'What stands where new versions are published cannot be understood.',
    unwritable: 'LoomDesk may not write to {{folder}}, where it is installed.',
    notGenuine: 'The new version is damaged or not genuine, and was thrown away.',
    notReady: 'No new version has been downloaded yet.',
    notStarted: 'Version {{version}} did not start on this machine, so this one goes on.',
  },
}

/**
 * Typed by the English object, so a key that is missing here, or that English lacks, fails the
 * type check. The values are checked only as strings: a translation that loses {{version}} still
 * compiles.
 */
const es: typeof en = {
  updates: {
    downloading: 'Descargando la nueva versión',
    available: 'Hay una versión nueva',
    restartToUpdate: 'Reiniciar para actualizar',
    version: 'Versión {{version}}',
    installFailed: 'No se instaló la nueva versión',
    title: 'Actualizaciones',
    check: 'Versiones nuevas',
    checkHint: 'Se buscan cada seis horas y llegan solas.',
    checkNow: 'Buscar ahora',
    checking: 'Buscando…',
    unsupported: 'Esta copia no se actualiza sola.',
    noFeed: 'No se pudo leer nada donde se publican las versiones nuevas.',
    isDownloading: 'Se está descargando la versión {{version}}.',
    isDownloaded: 'La versión {{version}} está lista. Se abrirá al reiniciar.',
    isAvailable: 'Se ha encontrado la versión {{version}}.',
    upToDate: 'La versión {{version}} es la más reciente.',
    unreachable: 'No se puede acceder al lugar donde se publican las versiones nuevas.',
    feedFailed: 'El lugar donde se publican las versiones nuevas responde con un error ({{status}}).',
    feedUnreadable: 'No se entiende lo que hay donde se publican las versiones nuevas.',
    unwritable: 'LoomDesk no puede escribir en {{folder}}, donde está instalado.',
    notGenuine: 'La nueva versión está dañada o no es auténtica, y se ha descartado.',
    notReady: 'Aún no se ha descargado ninguna versión nueva.',
    notStarted: 'La versión {{version}} no arrancó en este equipo, así que sigue la actual.',
  },
}

export default { en, es }

/**
 * An interface can extend a named type but not a bare typeof expression, hence this alias.
 */
type UpdateTexts = typeof en
/**
 * Merges into the Texts interface of that module and leaves nothing behind at run time. The path
 * has to lead to the module that declares Texts, or the keys are not added to it.
 */
declare module '../../i18n/index.ts' {
  interface Texts extends UpdateTexts {}
}
