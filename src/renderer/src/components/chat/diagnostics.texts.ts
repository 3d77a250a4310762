/**
 * Holds the texts around the export of diagnostics in two languages and adds their keys to the
 * type of all texts.
 */
const en = {
  diagnostics: {
    command: 'Export diagnostics',
    exported: 'The diagnostics were exported',
    holds:
      'The file tells how the session runs and names changed files and commits. It holds no messages, keys or paths.',
  },
}

/**
 * Typed after the English texts, so a key missing here fails to compile.
 */
const es: typeof en = {
  diagnostics: {
    command: 'Exportar el diagnóstico',
    exported: 'Se exportó el diagnóstico',
    holds:
      'El archivo indica cómo funciona la sesión y nombra archivos cambiados y commits. No contiene mensajes, claves ni rutas.',
  },
}

declare module '../../i18n/index.ts' {
  interface Texts extends Readonly<typeof en> {}
}

export default { en, es }
