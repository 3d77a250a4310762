/**
 * Holds the texts of the shared components in English and Spanish. The English object sets the
 * shape: the Spanish one is typed by it, and the declaration at the end adds the same keys to the
 * `Texts` of the i18n module. A new text therefore starts here.
 */
const en = {
  plan: {
    status: {
      pending: 'Pending',
      in_progress: 'In progress',
      done: 'Done',
      blocked: 'Blocked',
      dropped: 'Dropped',
    },
  },
  planPieces: {
    agentAuto: 'Automatic',
    agentChosen: 'Chosen for this task',
    agentPinned: 'Pinned to this task',
    costLocal: 'Local',
    costLocalHint: 'Ran on a local model, which costs nothing',
  },
  savedFile: {
    title: 'Saved as {{name}}',
    show: 'Show',
    notShown: 'The file could not be shown',
    notWritten: 'The file could not be saved there. The folder may be protected, or its disk full.',
  },
  leaving: {
    title: 'Leave without saving?',
    hint: 'What you have changed here is lost.',
    confirm: 'Leave',
  },
}

/**
 * A key missing here fails to compile. A placeholder such as `{{name}}` does not, since each text
 * is just a string to the type, so it has to be kept by hand.
 */
const es: typeof en = {
  plan: {
    status: {
      pending: 'Pendiente',
      in_progress: 'En curso',
      done: 'Hecha',
      blocked: 'Bloqueada',
      dropped: 'Descartada',
    },
  },
  planPieces: {
    agentAuto: 'Automático',
    agentChosen: 'Elegido para esta tarea',
    agentPinned: 'Fijado a esta tarea',
    costLocal: 'Local',
    costLocalHint: 'Se ejecutó en un modelo local, que no cuesta nada',
  },
  savedFile: {
    title: 'Guardado como {{name}}',
    show: 'Mostrar',
    notShown: 'No se pudo mostrar el archivo',
    notWritten: 'No se pudo guardar el archivo ahí. La carpeta puede estar protegida, o su disco, lleno.',
  },
  leaving: {
    title: '¿Salir sin guardar?',
    hint: 'Se pierde lo que has cambiado aquí.',
    confirm: 'Salir',
  },
}

export default { en, es }

/**
 * An interface cannot extend `typeof en` directly, hence the alias.
 */
type UiTexts = typeof en
declare module '../../i18n/index.ts' {
  interface Texts extends UiTexts {}
}
