import { refusal } from './artifactError.ts'

/** Replaces a piece of a text that is too long to be written anew. */
export interface TextEdit {
  /** Found as it stands, and only once unless `all` is set. */
  find: string
  replace: string
  all?: boolean | undefined
}

/** Makes several edits, each in what the one before has left. `field` names them in messages. */
export function replaceTexts(text: string, edits: readonly TextEdit[], field: string): string {
  return edits.reduce((current, { find, replace, all = false }, index) => {
    const place = `${field}[${index}]`
    if (find === '') throw refusal(`${place}: find está vacío`)
    const pieces = current.split(find)
    const count = pieces.length - 1
    if (count === 0) throw refusal(`${place}: no aparece ${JSON.stringify(find.slice(0, 80))}`)
    if (count > 1 && !all) {
      throw refusal(`${place}: aparece ${count} veces; amplía find para que sea único o pasa all`)
    }
    return pieces.join(replace)
  }, text)
}
