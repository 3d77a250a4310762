/**
 * Holds the English and Spanish texts for an agent's work on the model providers: what it is
 * doing, what it has done, what the person is asked first, and the details under that question.
 * The settings contribution names them by key, such as providerTools.look. For work that is done
 * it names providerTools.looked, and i18next picks the _one or _other form by the count.
 */
const en = {
  providerTools: {
    look: 'Looking at the model providers',
    askLook: 'Look at your model providers?',
    looked_one: 'looked at the model providers',
    looked_other: 'looked at the model providers {{count}} times',
    change: 'Setting up a model provider',
    changed_one: 'changed a model provider',
    changed_other: 'changed model providers {{count}} times',
    askAdd: 'Add {{name}} at {{target}}?',
    askMove: 'Use {{name}} at {{target}}?',
    askMoveWithoutKey: 'Use {{name}} at {{target}}, without its stored key?',
    askKey: 'Replace the key of {{name}}?',
    askChange: 'Change {{name}}?',
    askDelete: 'Delete {{name}} and its key?',
    alias: 'Short name: {{alias}}',
    newKey: 'With the key that the agent has been given',
    removedKey: 'The stored key was entered for another server and is removed.',
  },
}

/**
 * The English object sets the shape, so a Spanish text that is missing or has a misspelt key fails
 * the type check.
 */
type ProviderToolTexts = typeof en

const es: ProviderToolTexts = {
  providerTools: {
    look: 'Mirando los proveedores de modelos',
    askLook: '¿Mirar tus proveedores de modelos?',
    looked_one: 'miró los proveedores de modelos',
    looked_other: 'miró {{count}} veces los proveedores de modelos',
    change: 'Configurando un proveedor de modelos',
    changed_one: 'cambió un proveedor de modelos',
    changed_other: 'cambió {{count}} veces proveedores de modelos',
    askAdd: '¿Añadir {{name}} en {{target}}?',
    askMove: '¿Usar {{name}} en {{target}}?',
    askMoveWithoutKey: '¿Usar {{name}} en {{target}}, sin su clave guardada?',
    askKey: '¿Sustituir la clave de {{name}}?',
    askChange: '¿Cambiar {{name}}?',
    askDelete: '¿Eliminar {{name}} y su clave?',
    alias: 'Nombre corto: {{alias}}',
    newKey: 'Con la clave que se le ha dado al agente',
    removedKey: 'La clave guardada se introdujo para otro servidor y se elimina.',
  },
}

export default { en, es }

/**
 * Merges the keys into the type of all texts. This adds types alone; the texts themselves leave
 * through the default export.
 */
declare module '../../i18n/index.ts' {
  interface Texts extends ProviderToolTexts {}
}
