/**
 * Holds the English and Spanish texts for sessions that work in copies. The group `copy` words
 * what the interface shows, and `worktree` explains why an operation was refused. Some texts are
 * put together elsewhere: `describeWork` asks for `copy.changes` and `copy.commits` separately and
 * returns the parts as a list. It passes `count`, which picks the ending, so 1 gives “1
 * uncommitted change” and 3 gives “3 uncommitted changes”. The Spanish object repeats the shape,
 * and the English type extends the texts known to the i18n module.
 */
const en = {
  copy: {
    new: 'In a copy of the project',
    newWithout_one: 'In a copy, without your uncommitted change',
    newWithout_other: 'In a copy, without your {{count}} uncommitted changes',
    begins: 'The copy begins at {{branch}}',
    useFolder: 'Use the folder itself',
    inFolder: 'In the folder itself',
    useCopy: 'Use a copy',
    session: 'In a copy',
    bringBack: 'Bring back into {{branch}}',
    broughtBack: '“{{branch}}” has the changes now',
    changes_one: '{{count}} uncommitted change',
    changes_other: '{{count}} uncommitted changes',
    commits_one: '{{count}} commit',
    commits_other: '{{count}} commits',
    deleteToo: 'Delete its copy as well, with work that is nowhere else: {{work}}',
  },
  /** Why a copy is not made, merged or removed. */
  worktree: {
    branchName: '“{{branch}}” cannot be the name of a branch.',
    conflict:
      'This does not fit what “{{baseBranch}}” has by now, so nothing was changed there: {{reason}}. Ask the agent to merge “{{baseBranch}}” into its copy, then try again.',
    detached: 'No branch is checked out in the copy at {{path}}.',
    isLink: 'This is a link, and its target is not a copy: {{path}}',
    isProject: 'This is the project itself: {{path}}',
    locked: 'The copy of the branch “{{branch}}” is missing, but git has it locked: {{path}}',
    merging: 'A merge is under way in {{path}}. Finish or abort it first.',
    noBase: 'This session has no branch to which its work could go back.',
    noCommit: 'This repository has no commit yet, so there is nothing to copy.',
    noRepository: 'There is no git repository in {{path}}.',
    otherBranch: 'Check out “{{baseBranch}}” in {{path}} first. At the moment, “{{current}}” is checked out there.',
    relativeRoot: 'The folder for copies needs an absolute path, not “{{path}}”.',
    unavailableRoot: 'The folder for copies is not available: {{path}}',
    uncommitted: 'The copy has changes that are not committed: {{path}}',
    unknownBranch: 'There is no branch “{{branch}}”.',
    unknownFolder: 'Git knows no copy at {{path}}, and the folder is not empty.',
    unknownRemote: 'This repository has no remote “{{remote}}”.',
    unmanaged: 'This folder is none of the copies that LoomDesk keeps: {{path}}',
    unmerged: 'The copy at {{path}} holds commits that no other branch has.',
    unsaved: 'Commit or discard your own changes of these files first: {{files}}',
    working: 'An agent is still working. Bring the work back when it has finished.',
  },
}

/**
 * Typing it as the English object catches absent and surplus keys, but not a wrong placeholder.
 * `worktree.conflict` needs {{baseBranch}} twice and {{reason}} once, and `worktree.otherBranch`
 * needs {{baseBranch}}, {{path}} and {{current}}; a misspelt one would compile and leave a gap in
 * the sentence. Word order may differ from English, since placeholders are found by name.
 */
const es: typeof en = {
  copy: {
    new: 'En una copia del proyecto',
    newWithout_one: 'En una copia, sin tu cambio por confirmar',
    newWithout_other: 'En una copia, sin tus {{count}} cambios por confirmar',
    begins: 'La copia parte de {{branch}}',
    useFolder: 'Usar la propia carpeta',
    inFolder: 'En la propia carpeta',
    useCopy: 'Usar una copia',
    session: 'En una copia',
    bringBack: 'Traer de vuelta a {{branch}}',
    broughtBack: '«{{branch}}» ya tiene los cambios',
    changes_one: '{{count}} cambio por confirmar',
    changes_other: '{{count}} cambios por confirmar',
    commits_one: '{{count}} commit',
    commits_other: '{{count}} commits',
    deleteToo: 'Eliminar también su copia, con trabajo que no está en ningún otro sitio: {{work}}',
  },
  worktree: {
    branchName: '«{{branch}}» no puede ser el nombre de una rama.',
    conflict:
      'Esto no encaja con lo que «{{baseBranch}}» tiene ahora, así que allí no se ha cambiado nada: {{reason}}. Pide al agente que fusione «{{baseBranch}}» en su copia y vuelve a intentarlo.',
    detached: 'La copia de {{path}} no tiene ninguna rama activa.',
    isLink: 'Esto es un enlace, y su destino no es una copia: {{path}}',
    isProject: 'Este es el propio proyecto: {{path}}',
    locked: 'Falta la copia de la rama «{{branch}}», pero git la tiene bloqueada: {{path}}',
    merging: 'Hay una fusión en curso en {{path}}. Termínala o cancélala primero.',
    noBase: 'Esta sesión no tiene ninguna rama a la que pueda volver su trabajo.',
    noCommit: 'Este repositorio todavía no tiene ningún commit, así que no hay nada que copiar.',
    noRepository: 'No hay ningún repositorio git en {{path}}.',
    otherBranch: 'Activa primero «{{baseBranch}}» en {{path}}. Ahora mismo está activa «{{current}}».',
    relativeRoot: 'La carpeta de las copias necesita una ruta absoluta, no «{{path}}».',
    unavailableRoot: 'La carpeta de las copias no está disponible: {{path}}',
    uncommitted: 'La copia tiene cambios sin confirmar: {{path}}',
    unknownBranch: 'No existe la rama «{{branch}}».',
    unknownFolder: 'Git no conoce ninguna copia en {{path}}, y la carpeta no está vacía.',
    unknownRemote: 'Este repositorio no tiene ningún remoto «{{remote}}».',
    unmanaged: 'Esta carpeta no es ninguna de las copias que guarda LoomDesk: {{path}}',
    unmerged: 'La copia de {{path}} tiene commits que no están en ninguna otra rama.',
    unsaved: 'Confirma o descarta primero tus propios cambios en estos archivos: {{files}}',
    working: 'Un agente sigue trabajando. Trae el trabajo de vuelta cuando termine.',
  },
}

/**
 * Both objects carry the groups `copy` and `worktree` at the top, so the first part of a key such
 * as `copy.session` is the group and not the language.
 */
export default { en, es }

/**
 * Derived from the English object, which makes that object the one place where a key is added,
 * renamed or dropped. The Spanish one then fails to compile until it follows.
 */
type WorktreeTexts = typeof en
/**
 * Declarations of the same interface merge, so several text files can each add their groups to
 * `Texts` without knowing of one another. The path must lead to the module that declares `Texts`,
 * or the keys would not reach it.
 */
declare module '../../i18n/index.ts' {
  // Group names at the top must differ between the files that extend `Texts`. If two of them
  // brought a `copy` group with different keys, the interface would inherit conflicting properties
  // and fail to compile.
  interface Texts extends WorktreeTexts {}
}
