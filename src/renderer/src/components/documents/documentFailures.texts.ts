/**
 * Holds the sentences that tell people why something with a document has failed, in English and
 * Spanish under the same keys. The English ones set the shape: the Spanish ones are typed by it,
 * and so is the Texts interface of the i18n module, so a key changed here has to be changed in
 * both. Names in double braces are filled in when a sentence is shown and have to match what the
 * caller passes. Those under “not” frame a reason: the path “a.md” and the reason “This file is
 * damaged.” give “a.md” can’t be read: This file is damaged.
 */
const en = {
  documentFailures: {
    linkedScope: 'Linked folders belong to the project of a conversation.',
    notText: '“{{path}}” is not a text.',
    overLimit: '“{{path}}” is larger than the agent wanted to read.',
    patch: 'The change is meant for places that “{{path}}” does not have.',
    search: 'A search needs a text, and gives at most 200 results.',
    temporary: 'Linked folders take no files for a day.',
    not: {
      read: '“{{path}}” can’t be read: {{reason}}',
      written: '“{{path}}” can’t be saved: {{reason}}',
      checked: '“{{path}}” can’t be reached: {{reason}}',
      created: '“{{path}}” can’t be created: {{reason}}',
      attached: '“{{path}}” can’t be added: {{reason}}',
      moved: 'It can’t be moved ({{path}}): {{reason}}',
      deleted: '“{{path}}” can’t be deleted: {{reason}}',
    },
    path: '“{{path}}” is no path for a document.',
    outside: '“{{path}}” lies outside these documents.',
    artifacts: '“{{path}}” belongs to the artifacts and can’t be changed as a document.',
    root: 'These documents can only be changed one by one.',
    noFolder: '“{{root}}” is a file or a link. Documents need a folder there.',
    exists: 'There is already a document “{{path}}”.',
    tooLarge: '“{{path}}” is too large to be shown here.',
    notEmpty: '“{{path}}” is not empty.',
    noProjectFolder: 'This project has no folder on this computer.',
    folderGone: 'The folder “{{path}}” is gone, or on a disk that is not connected.',
    folderNotOpen: '“{{path}}” is not one of your folders.',
    noModel: 'There is no model that could describe them. Add one in the settings.',
    unusableAnswer: 'The model has not described all of them. What it has described stays; try again for the rest.',
    picture: {
      crop: 'The picture is smaller than that: {{width}} × {{height}}.',
      size: 'The picture would become too large.',
      format: 'Only PNG, JPEG and WebP pictures can be changed, and the copy has to be one, too.',
    },
    office: {
      word: 'This Word document can’t be read. It may be damaged, or have a password.',
      damaged: 'This file is damaged.',
      password: 'This file has a password and can’t be opened here.',
      tooLarge: 'This file is too large to be opened here.',
      limits: 'A sheet has at most {{rows}} rows and {{columns}} columns, and a cell {{characters}} characters.',
      arrayFormula: '{{cell}} belongs to a formula that fills several cells. They only change together.',
      headingInUse:
        'Formulas use the heading “{{heading}}”. Rename it in a spreadsheet program, which changes them, too.',
      onlyXlsx: 'Only .xlsx files can be changed here. Save the file as one first.',
      tableHeading: 'Each column of a table needs a heading of its own.',
      tooSlow: 'Reading this file took longer than {{seconds}} seconds, so it was given up.',
    },
    linked: {
      unavailable: 'This linked folder is gone, or another one has taken its place.',
      readOnly: 'This folder is linked for reading only.',
      overlap: 'This folder lies in another linked folder, or contains one.',
      owned: 'This folder belongs to the project’s documents already.',
    },
  },
}

/**
 * The type makes a missing or an extra key an error at compile time. It sees each sentence only as
 * a string, though, so a placeholder that is misspelled or left out here goes unnoticed and has to
 * be compared with the English by hand. The same goes for numbers written into a sentence: the 200
 * results of a search stand in both languages and have to change together. Placeholders may stand
 * elsewhere in the sentence, as they are found by name.
 */
const es: typeof en = {
  documentFailures: {
    linkedScope: 'Las carpetas vinculadas son del proyecto de una conversación.',
    notText: '«{{path}}» no es un texto.',
    overLimit: '«{{path}}» es más grande de lo que el agente quería leer.',
    patch: 'El cambio es para lugares que «{{path}}» no tiene.',
    search: 'Una búsqueda necesita un texto y da 200 resultados como máximo.',
    temporary: 'Las carpetas vinculadas no admiten archivos para un día.',
    not: {
      read: 'No se puede leer «{{path}}»: {{reason}}',
      written: 'No se puede guardar «{{path}}»: {{reason}}',
      checked: 'No se puede acceder a «{{path}}»: {{reason}}',
      created: 'No se puede crear «{{path}}»: {{reason}}',
      attached: 'No se puede añadir «{{path}}»: {{reason}}',
      moved: 'No se puede mover ({{path}}): {{reason}}',
      deleted: 'No se puede eliminar «{{path}}»: {{reason}}',
    },
    path: '«{{path}}» no es la ruta de un documento.',
    outside: '«{{path}}» está fuera de estos documentos.',
    artifacts: '«{{path}}» es de los artefactos y no se cambia como documento.',
    root: 'Estos documentos solo se cambian uno a uno.',
    noFolder: '«{{root}}» es un archivo o un enlace. Los documentos necesitan una carpeta ahí.',
    exists: 'Ya hay un documento «{{path}}».',
    tooLarge: '«{{path}}» es demasiado grande para mostrarlo aquí.',
    notEmpty: '«{{path}}» no está vacía.',
    noProjectFolder: 'Este proyecto no tiene carpeta en este equipo.',
    folderGone: 'La carpeta «{{path}}» ya no está, o está en un disco que no está conectado.',
    folderNotOpen: '«{{path}}» no es una de tus carpetas.',
    noModel: 'No hay ningún modelo que pueda describirlos. Añade uno en los ajustes.',
    unusableAnswer: 'El modelo no los ha descrito todos. Lo descrito se conserva; inténtalo de nuevo con el resto.',
    picture: {
      crop: 'La imagen es más pequeña: {{width}} × {{height}}.',
      size: 'La imagen sería demasiado grande.',
      format: 'Solo se pueden cambiar imágenes PNG, JPEG y WebP, y la copia también tiene que serlo.',
    },
    office: {
      word: 'No se puede leer este documento de Word. Quizá esté dañado o tenga contraseña.',
      damaged: 'Este archivo está dañado.',
      password: 'Este archivo tiene contraseña y no se puede abrir aquí.',
      tooLarge: 'Este archivo es demasiado grande para abrirlo aquí.',
      limits:
        'Una hoja tiene como máximo {{rows}} filas y {{columns}} columnas, y una celda {{characters}} caracteres.',
      arrayFormula: '{{cell}} pertenece a una fórmula que llena varias celdas. Solo se cambian juntas.',
      headingInUse:
        'Hay fórmulas que usan el encabezado «{{heading}}». Cámbialo en un programa de hojas de cálculo, que las cambia también.',
      onlyXlsx: 'Aquí solo se pueden cambiar archivos .xlsx. Guarda antes el archivo con ese formato.',
      tableHeading: 'Cada columna de una tabla necesita su propio encabezado.',
      tooSlow: 'Leer este archivo ha tardado más de {{seconds}} segundos y se ha abandonado.',
    },
    linked: {
      unavailable: 'Esta carpeta vinculada ya no está, u otra ocupa su lugar.',
      readOnly: 'Esta carpeta está vinculada solo para leer.',
      overlap: 'Esta carpeta está dentro de otra vinculada, o contiene una.',
      owned: 'Esta carpeta ya es de los documentos del proyecto.',
    },
  },
}

/**
 * The property names are the codes of the languages, the same “en” and “es” that the interface's
 * language is set to. This object carries the sentences at runtime; what follows below is only for
 * the compiler and leaves nothing behind.
 */
export default { en, es }

/**
 * An interface can extend a named type but not a typeof expression, so the shape needs this name
 * first.
 */
type FailureTexts = typeof en
/**
 * Merges these keys into Texts, beside those that are declared elsewhere, so that the compiler
 * knows them as texts of the interface. The top key, documentFailures, has to stay unique among
 * them: an interface cannot take the same property from two types that differ. The declaration
 * adds to the module only because this file is a module itself, which its export makes it.
 */
declare module '../../i18n/index.ts' {
  interface Texts extends FailureTexts {}
}
