import { parseJson } from './parseJson.ts'

/**
 * The text of an object or a list with the closing brackets that it lacks. Answers nothing for a text that breaks off
 * inside a value: whatever is made of that one, nobody has written it.
 */
export function addMissingBrackets(text: string): string | undefined {
  const missing: string[] = []
  let quote = ''
  let last = ''
  for (let index = 0; index < text.length; index += 1) {
    const character = text.charAt(index)
    if (quote !== '') {
      if (character === '\\') index += 1
      else if (character === quote) quote = ''
    } else if (character === '"' || (character === "'" && '{[,:'.includes(last))) {
      quote = character
    } else if (character === '{' || character === '[') {
      missing.unshift(character === '{' ? '}' : ']')
    } else if (character === '}' || character === ']') {
      missing.shift()
    }
    if (character.trim() !== '') last = character
  }
  if (quote !== '') return undefined
  if (missing.length === 0) return text
  // The rest of a number may be missing, too.
  const completed = text + missing.join('')
  return /\d/.test(last) || parseJson(completed) === undefined ? undefined : completed
}
