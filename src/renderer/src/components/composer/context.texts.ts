/**
 * Holds the English and Spanish wording for showing a conversation's context size and changing it.
 * The English object sets the shape: the Spanish one is typed by it, and the same type is merged
 * into the Texts interface of the i18n module. A new key therefore starts here and has to be added
 * to the other language too. Names in double braces are placeholders and stay untranslated.
 */
const en = {
  context: {
    title: 'Context',
    limit: 'How much of the conversation the agent keeps at once',
    unknown: 'Its size is not known yet.',
    estimated: 'Estimated, rather too high than too low.',
    tiers: {
      low: 'Low: {{tokens}} tokens',
      medium: 'Medium: {{tokens}} tokens',
      high: 'High: {{tokens}} tokens',
      max: 'All: {{tokens}} tokens',
    },
    customize: 'Change the sizes…',
    sizesTitle: 'Sizes of the context',
    sizesDescription:
      'With less, each message costs less, and the conversation is summed up sooner. {{model}} takes {{window}} tokens.',
    names: { low: 'Low', medium: 'Medium', high: 'High' },
    size: '{{tokens}} tokens, about {{characters}} characters.',
    dearer: 'Requests of this size cost more for each token.',
    reset: 'Usual sizes',
    showDetails: 'Show context details',
    hideDetails: 'Hide context details',
    notKnown: 'not known',
    sections: {
      activeTurn: 'Last request, all in all',
      tools: 'Tools',
      countedTools_one: '{{count}} tool',
      countedTools_other: '{{count}} tools',
      individualMemory: 'Notes on the project',
    },
  },
}

/**
 * A missing or misspelt key fails to compile. The values are plain strings to the compiler, so a
 * placeholder lost in translation, such as {{tokens}}, goes unnoticed there.
 */
const es: typeof en = {
  context: {
    title: 'Contexto',
    limit: 'Cuánto de la conversación tiene presente el agente',
    unknown: 'Aún no se sabe su tamaño.',
    estimated: 'Estimación, más bien por encima.',
    tiers: {
      low: 'Bajo: {{tokens}} tokens',
      medium: 'Medio: {{tokens}} tokens',
      high: 'Alto: {{tokens}} tokens',
      max: 'Todo: {{tokens}} tokens',
    },
    customize: 'Cambiar los tamaños…',
    sizesTitle: 'Tamaños del contexto',
    sizesDescription:
      'Con menos, cada mensaje cuesta menos y la conversación se resume antes. {{model}} admite {{window}} tokens.',
    names: { low: 'Bajo', medium: 'Medio', high: 'Alto' },
    size: '{{tokens}} tokens, unos {{characters}} caracteres.',
    dearer: 'Las peticiones de este tamaño cuestan más por token.',
    reset: 'Tamaños habituales',
    showDetails: 'Mostrar detalles del contexto',
    hideDetails: 'Ocultar detalles del contexto',
    notKnown: 'se desconoce',
    sections: {
      activeTurn: 'Última petición, en total',
      tools: 'Herramientas',
      countedTools_one: '{{count}} herramienta',
      countedTools_other: '{{count}} herramientas',
      individualMemory: 'Notas sobre el proyecto',
    },
  },
}

export default { en, es }

type ContextTexts = typeof en
/**
 * An interface, since declarations of the same name merge while a type alias would clash. The path
 * has to resolve to the module whose Texts is extended.
 */
declare module '../../i18n/index.ts' {
  interface Texts extends ContextTexts {}
}
