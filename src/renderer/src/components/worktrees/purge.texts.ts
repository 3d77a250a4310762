/**
 * Holds the English and Spanish texts about copies of projects: where they lie, how they are made
 * and removed, how unused ones are cleared away, and how they are restored. Components ask for a
 * text by its path, as `WorktreeList` does with `purge.remove`, and hand over the values for the
 * placeholders. Keys that end in `_one` and `_other` are two forms of one text, asked for without
 * the ending and chosen by `count`. The last group words the reasons why clearing or restoring
 * fails.
 */
const en = {
  purge: {
    title: 'Copies of projects',
    usualPlace: 'Copies lie among LoomDesk’s own data.',
    place: 'Copies lie in {{path}}.',
    choosePlace: 'Another folder…',
    resetPlace: 'Usual place',
    hint: 'Copies that no session works in can go. For {{count}} days, you can restore them here.',
    project: 'Project',
    current: 'The project itself',
    remove: 'Remove {{branch}}',
    removeTitle: 'Remove this copy?',
    removeHint: '{{path}} goes with its installed packages. Its branch stays.',
    removeUsed: 'Sessions that work in it go on in the folder of the project itself, among your own files: {{titles}}.',
    removeConfirm: 'Remove',
    newBranch: 'Name of a new branch',
    create: 'Make a copy',
    look: 'Look for unused copies',
    looking: 'Looking…',
    none: 'This project has no unused copies.',
    left: 'its project was moved or deleted, so nobody can tell what it holds',
    clear: 'Clear away',
    confirm_one: 'Clear away this copy?',
    confirm_other: 'Clear away {{count}} copies?',
    confirmHint: 'It is about {{size}}. You can restore all of it for {{count}} days.',
    cleared_one: '{{count}} copy was cleared away ({{size}}). It can be restored until {{date}}.',
    cleared_other: '{{count}} copies were cleared away ({{size}}). They can be restored until {{date}}.',
    restore: 'Restore',

    damaged: 'What was cleared away cannot be read any more.',
    gone: 'This copy is no longer there: {{path}}',
    inUse: 'A session works in this copy again: {{path}}',
    invalidId: 'This cannot be restored.',
    isLink: 'This is only a link: {{path}}',
    missing: '“{{name}}” is no longer where it was put.',
    notAllowed: 'This is neither a file nor a folder: {{path}}',
    outdated: 'Something has changed since. Look again.',
    twice: 'Something else is in the place of this copy: {{path}}',
  },
}

/**
 * Both plural forms must be present, since each is a key of its own to the compiler. `confirm_one`
 * names no number, while `cleared_one` does, so a count of 1 gives “¿Retirar esta copia?” before
 * and “Se retiró 1 copia” after.
 */
const es: typeof en = {
  purge: {
    title: 'Copias de proyectos',
    usualPlace: 'Las copias están entre los datos de LoomDesk.',
    place: 'Las copias están en {{path}}.',
    choosePlace: 'Otra carpeta…',
    resetPlace: 'Sitio habitual',
    hint: 'Las copias en las que no trabaja ninguna sesión se pueden retirar. Durante {{count}} días puedes restaurarlas aquí.',
    project: 'Proyecto',
    current: 'El propio proyecto',
    remove: 'Eliminar {{branch}}',
    removeTitle: '¿Eliminar esta copia?',
    removeHint: '{{path}} desaparece con sus paquetes instalados. Su rama se conserva.',
    removeUsed:
      'Las sesiones que trabajan en ella siguen en la carpeta del propio proyecto, entre tus archivos: {{titles}}.',
    removeConfirm: 'Eliminar',
    newBranch: 'Nombre de una rama nueva',
    create: 'Hacer una copia',
    look: 'Buscar copias sin usar',
    looking: 'Buscando…',
    none: 'Este proyecto no tiene copias sin usar.',
    left: 'su proyecto se movió o se eliminó, así que no se puede saber qué contiene',
    clear: 'Retirar',
    confirm_one: '¿Retirar esta copia?',
    confirm_other: '¿Retirar {{count}} copias?',
    confirmHint: 'Son unos {{size}}. Puedes restaurarlo todo durante {{count}} días.',
    cleared_one: 'Se retiró {{count}} copia ({{size}}). Se puede restaurar hasta el {{date}}.',
    cleared_other: 'Se retiraron {{count}} copias ({{size}}). Se pueden restaurar hasta el {{date}}.',
    restore: 'Restaurar',

    damaged: 'Lo que se retiró ya no se puede leer.',
    gone: 'Esta copia ya no está: {{path}}',
    inUse: 'Una sesión vuelve a trabajar en esta copia: {{path}}',
    invalidId: 'Esto no se puede restaurar.',
    isLink: 'Esto es solo un enlace: {{path}}',
    missing: '«{{name}}» ya no está donde se guardó.',
    notAllowed: 'Esto no es ni un archivo ni una carpeta: {{path}}',
    outdated: 'Algo ha cambiado entretanto. Busca de nuevo.',
    twice: 'Hay otra cosa en el lugar de esta copia: {{path}}',
  },
}

/**
 * The property names are the language codes, so a further language needs an object of the same
 * shape and an entry here.
 */
export default { en, es }

type PurgeTexts = typeof en
/**
 * This adds to the existing module instead of declaring a new one, which works only because the
 * file has an export and so is a module itself.
 */
declare module '../../i18n/index.ts' {
  // The body stays empty because the keys come from the extended type. A key added to the English
  // object therefore reaches `Texts` without a change here.
  interface Texts extends PurgeTexts {}
}
