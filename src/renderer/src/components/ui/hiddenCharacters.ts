/**
 * Writes out the characters that turn or hide text, and the line breaks of long gaps, so that nothing reads as something
 * else. Joiners stay behind letters and signs that need them, such as those of Persian and emoji.
 */
export function showHiddenCharacters(text: string): string {
  return text.replaceAll(hidden, (character) => `\\u{${(character.codePointAt(0) ?? 0).toString(16)}}`)
}

const hidden =
  /\n(?=(?:[^\S\n]*\n){4})|(?![\n\t]|(?<=\P{ASCII})(?:\u200c|\u200d|\ufe0f))[\p{Cc}\p{Cf}\p{Default_Ignorable_Code_Point}]/gu
