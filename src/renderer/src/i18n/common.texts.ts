/**
 * Holds general texts, such as those of buttons and of what the operating system refuses, in
 * English and Spanish. `index.ts` finds the default export by the file's name and joins the groups
 * of a language with `Object.assign`, so a second file with a group `common` would replace this
 * one whole or be replaced by it. The compiler compares the keys but not the `{{path}}` and
 * `{{count}}` inside the texts, which must be named alike in both languages.
 */
const en = {
  common: {
    back: 'Back',
    cancel: 'Cancel',
    close: 'Close',
    closing: 'LoomDesk is closing.',
    confirm: 'Confirm',
    copied: 'Copied',
    copyFailed: 'The text was not copied',
    copy: 'Copy',
    diskFull: 'The disk is full. Free some space and try again.',
    dismiss: 'Dismiss',
    keyEnter: 'Enter',
    keyShift: 'Shift',
    loading: 'Loading…',
    newerFile: 'A newer LoomDesk has written {{path}}. It stays as it is. Update this one to go on.',
    noAnswer: 'The server does not answer.',
    nothingFound: 'Nothing found.',
    retry: 'Try again',
    save: 'Save',
    showMore: 'Show {{count}} more',
    /** What the operating system refuses. */
    system: {
      exists: '“{{path}}” exists already.',
      forbidden: 'LoomDesk may not open or change “{{path}}”.',
      inUse: 'Another program is using “{{path}}”.',
      missing: '“{{path}}” does not exist.',
      noProgram: 'The program “{{path}}” is not installed, or not where programs are looked for.',
      notEmpty: 'The folder “{{path}}” is not empty.',
      readOnly: '“{{path}}” is on a disk that nobody can write to.',
    },
    undo: 'Undo',
  },
}

// Its type makes sure that both languages have the same keys.
const es: typeof en = {
  common: {
    back: 'Atrás',
    cancel: 'Cancelar',
    close: 'Cerrar',
    closing: 'LoomDesk se está cerrando.',
    confirm: 'Confirmar',
    copied: 'Copiado',
    copyFailed: 'El texto no se ha copiado',
    copy: 'Copiar',
    diskFull: 'El disco está lleno. Libera espacio y vuelve a intentarlo.',
    dismiss: 'Descartar',
    keyEnter: 'Intro',
    keyShift: 'Mayús',
    loading: 'Cargando…',
    newerFile: 'Un LoomDesk más nuevo ha escrito {{path}}. Se queda como está. Actualiza este para seguir.',
    noAnswer: 'El servidor no responde.',
    nothingFound: 'No se ha encontrado nada.',
    retry: 'Reintentar',
    save: 'Guardar',
    showMore: 'Mostrar {{count}} más',
    system: {
      exists: 'Ya existe «{{path}}».',
      forbidden: 'LoomDesk no tiene permiso para abrir o cambiar «{{path}}».',
      inUse: 'Otro programa está usando «{{path}}».',
      missing: 'No existe «{{path}}».',
      noProgram: 'El programa «{{path}}» no está instalado o no está donde se buscan los programas.',
      notEmpty: 'La carpeta «{{path}}» no está vacía.',
      readOnly: '«{{path}}» está en un disco en el que no se puede escribir.',
    },
    undo: 'Deshacer',
  },
}

/**
 * `index.ts` reads `texts[language]` from this object, so its keys must be the codes of the
 * languages.
 */
export default { en, es }

/**
 * Merges the keys into those that `t` accepts, so `common.system.missing` is checked where it is
 * used, and a key that is not in `en` does not compile.
 */
type CommonTexts = typeof en
declare module './index.ts' {
  interface Texts extends CommonTexts {}
}
