/**
 * Holds the wording for moving things in a list: the handle's label, the instructions and what a
 * screen reader announces on the way. `SortingArea` and `SortingHandle` fill in the names.
 */
const en = {
  sorting: {
    move: 'Move “{{name}}”',
    instructions:
      'Press Space to pick this up and again to put it down. The arrow keys move it meanwhile, and Escape puts it back.',
    begun: '“{{name}}” is picked up.',
    over: '“{{name}}” is at “{{other}}”.',
    ended: '“{{name}}” is put down.',
    cancelled: '“{{name}}” is back where it was.',
  },
}

/**
 * The type checks the keys only. The placeholders `name` and `other` lie inside the strings and
 * must be spelt as in English.
 */
const es: typeof en = {
  sorting: {
    move: 'Mover «{{name}}»',
    instructions:
      'Pulsa espacio para coger este elemento y otra vez para soltarlo. Mientras tanto, las flechas lo mueven y Escape lo devuelve a su sitio.',
    begun: '«{{name}}» está cogido.',
    over: '«{{name}}» está junto a «{{other}}».',
    ended: '«{{name}}» está en su nuevo sitio.',
    cancelled: '«{{name}}» está de nuevo donde estaba.',
  },
}

export default { en, es }

type SortingTexts = typeof en
declare module '../../i18n/index.ts' {
  interface Texts extends SortingTexts {}
}
