/**
 * Holds the terminal's texts in English and Spanish and adds their keys to the shared `Texts`
 * type. The English object sets the shape that the Spanish one must match. Names in double braces
 * are filled in by the caller, as `programs` is for `endToo`.
 */
const en = {
  terminal: {
    list: 'Terminals',
    new: 'New terminal',
    keyboard: 'Terminal input',
    close: 'Close {{program}}',
    closeFailed: 'Something in the terminal did not end',
    endToo: 'What runs in its terminals ends with it: {{programs}}.',
    loseFolder: 'What runs in their terminals loses its folder: {{programs}}.',
    noFolder: 'The folder “{{folder}}” does not exist.',
    noShell: 'Your shell “{{command}}” does not exist. The variable SHELL names it.',
    scheme: 'Colours',
    schemeTheme: 'Like the window',
    schemeGreen: 'Green on black',
    schemeAmber: 'Amber on black',
  },
}

/**
 * The annotation makes a missing or misspelt key a type error, but it does not check that the
 * placeholders inside the strings agree.
 */
const es: typeof en = {
  terminal: {
    list: 'Terminales',
    new: 'Nueva terminal',
    keyboard: 'Entrada de la terminal',
    close: 'Cerrar {{program}}',
    closeFailed: 'Algo de la terminal no ha terminado',
    endToo: 'Con ella termina lo que se ejecuta en sus terminales: {{programs}}.',
    loseFolder: 'Lo que se ejecuta en sus terminales pierde su carpeta: {{programs}}.',
    noFolder: 'La carpeta «{{folder}}» no existe.',
    noShell: 'Tu shell «{{command}}» no existe. Lo indica la variable SHELL.',
    scheme: 'Colores',
    schemeTheme: 'Como la ventana',
    schemeGreen: 'Verde sobre negro',
    schemeAmber: 'Ámbar sobre negro',
  },
}

export default { en, es }

/**
 * An interface cannot extend a `typeof` expression directly, hence the alias.
 */
type TerminalTexts = typeof en
declare module '../../i18n/index.ts' {
  interface Texts extends TerminalTexts {}
}
