/**
 * Holds the messages for refused git actions in both languages and adds their keys to the `Texts`
 * type. The key `git.noRepository` is also the refusal code that `changesOf.ts` catches.
 */
const en = {
  git: {
    noRepository: 'This folder has no git repository: {{folder}}',
    inConflict: '“{{path}}” still holds both versions of a merge. Choose what is to stay, then commit.',
    merging: 'A merge or rebase is under way in this repository. Finish or abort it first.',
    working: 'The agent is working. You can discard the changes after its turn.',
  },
}

/**
 * The type demands the same keys as in English, but it does not check the placeholders inside the
 * texts.
 */
const es: typeof en = {
  git: {
    noRepository: 'Esta carpeta no tiene un repositorio de git: {{folder}}',
    inConflict:
      '«{{path}}» todavía contiene las dos versiones de una fusión. Elige qué se queda y haz el commit después.',
    merging: 'Hay una fusión o un rebase en curso en este repositorio. Termínalo o cancélalo antes.',
    working: 'El agente está trabajando. Podrás descartar los cambios después de su turno.',
  },
}

export default { en, es }

type ChangesTexts = typeof en
declare module '../../i18n/index.ts' {
  interface Texts extends ChangesTexts {}
}
