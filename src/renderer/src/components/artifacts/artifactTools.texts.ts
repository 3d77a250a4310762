/**
 * Holds the English and Spanish wording for the artifact tools: what is being done, what is asked
 * before it, what was done and what a permission covers. English sets the shape for Spanish, and
 * its keys are merged into the app's text type.
 */
const en = {
  artifactTools: {
    action: 'Preparing documents for you',
    question: 'Change artifacts, or their looks and groups?',
    reading: 'Look at artifacts, or their looks and groups?',
    creation: 'Create “{{target}}”?',
    deletion: 'Delete “{{target}}”?',
    done_one: 'prepared a document',
    done_other: 'prepared documents in {{count}} steps',
    handOver: 'Handing over a file',
    handOverQuestion: 'Hand over a file?',
    handOverNamed: 'Hand over “{{target}}”?',
    covers: 'all work on artifacts',
    makingCovers: 'making files for you',
    handOverCovers: 'handing over files of its folder',
    handedOver_one: 'handed over a file',
    handedOver_other: 'handed over {{count}} files',
  },
}

/**
 * Keys ending in _one and _other are plural forms that i18next picks by count. Callers name only
 * the stem, such as artifactTools.done, so both endings have to stay in each language.
 */
const es: typeof en = {
  artifactTools: {
    action: 'Preparando documentos para ti',
    question: '¿Cambiar artefactos, o su aspecto y sus grupos?',
    reading: '¿Mirar artefactos, o su aspecto y sus grupos?',
    creation: '¿Crear «{{target}}»?',
    deletion: '¿Borrar «{{target}}»?',
    done_one: 'preparó un documento',
    done_other: 'preparó documentos en {{count}} pasos',
    handOver: 'Entregando un archivo',
    handOverQuestion: '¿Entregar un archivo?',
    handOverNamed: '¿Entregar «{{target}}»?',
    covers: 'todo el trabajo con artefactos',
    makingCovers: 'crear archivos para ti',
    handOverCovers: 'entregar archivos de su carpeta',
    handedOver_one: 'entregó un archivo',
    handedOver_other: 'entregó {{count}} archivos',
  },
}

export default { en, es }

/**
 * Named because an interface cannot extend typeof en directly.
 */
type ArtifactToolTexts = typeof en
declare module '../../i18n/index.ts' {
  interface Texts extends ArtifactToolTexts {}
}
