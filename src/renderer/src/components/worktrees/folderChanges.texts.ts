/**
 * Holds the English and Spanish texts for moving a session to another folder. The first group
 * words the command and its outcome, and the second gives reasons why a move cannot happen.
 * English sets the shape, Spanish is checked against it, and the same type is merged into the
 * texts that the i18n module knows.
 */
const en = {
  folderChange: {
    command: 'Work in another folder',
    done: 'The session works in another folder now',
    failed: 'The folder could not be changed',
    action: 'Changing the folder of the session',
    question: 'Go on in another folder?',
    changed: 'changed the folder of the session',

    agentsAtWork: 'Agents of this session work in the background. Change the folder when they have finished.',
    hasCopy: 'This session works in a copy of its own, and stays there.',
    missing: 'There is no folder {{path}}.',
    noRepository: '{{path}} belongs to no git repository with commits.',
    projectMissing: 'The copy of this session was deleted, and its project is no longer at {{path}}.',
    relative: 'The folder needs an absolute path, not “{{path}}”.',
    storageMissing:
      'The copy of this session is not there: {{path}}. Connect the drive that holds it, or choose another folder for the session.',
    working: 'The agent is working. Change the folder after the turn.',
  },
}

/**
 * A key that is missing or misspelt here fails to compile. The compiler sees plain strings,
 * though, so placeholders such as {{path}} must be kept the same by hand.
 */
const es: typeof en = {
  folderChange: {
    command: 'Trabajar en otra carpeta',
    done: 'La sesión trabaja ahora en otra carpeta',
    failed: 'No se ha podido cambiar la carpeta',
    action: 'Cambiando la carpeta de la sesión',
    question: '¿Seguir en otra carpeta?',
    changed: 'cambió la carpeta de la sesión',

    agentsAtWork: 'Hay agentes de esta sesión trabajando en segundo plano. Cambia la carpeta cuando hayan terminado.',
    hasCopy: 'Esta sesión trabaja en una copia propia y se queda en ella.',
    missing: 'No existe la carpeta {{path}}.',
    noRepository: '{{path}} no pertenece a ningún repositorio git con commits.',
    projectMissing: 'La copia de esta sesión se eliminó y su proyecto ya no está en {{path}}.',
    relative: 'La carpeta necesita una ruta absoluta, no «{{path}}».',
    storageMissing:
      'La copia de esta sesión no está: {{path}}. Conecta la unidad que la contiene o elige otra carpeta para la sesión.',
    working: 'El agente está trabajando. Cambia la carpeta después del turno.',
  },
}

export default { en, es }

/**
 * The alias is needed because an interface cannot extend a `typeof` expression directly.
 */
type FolderChangeTexts = typeof en
declare module '../../i18n/index.ts' {
  interface Texts extends FolderChangeTexts {}
}
