import { StringDecoder } from 'node:string_decoder'
import { listSecretForms } from './secretForms.ts'

/** How much output is searched at once. */
const PIECE_CHARS = 256 * 1024

/**
 * Takes known secrets out of what a program prints, in whatever form it prints them: plain, in base64 or hexadecimal, as part
 * of an address, of JSON or of a command, and across line breaks. It works on the output as it comes, so that no cut leaves
 * half a secret.
 */
export class SecretMask {
  readonly #forms: readonly string[]
  readonly #marker: string
  /** How far a secret can reach into what comes next, with a line break behind each of its characters. */
  readonly #reach: number
  readonly #decoder = new StringDecoder('utf8')
  #pending = ''

  constructor(secrets: readonly string[], marker: string) {
    const forms = secrets.flatMap(listSecretForms).map(joinLines)
    this.#forms = [...new Set(forms)].filter(Boolean)
    this.#marker = marker
    this.#reach = 3 * Math.max(0, ...this.#forms.map(({ length }) => length))
  }

  /** Answers what can be shown by now. */
  append(output: Uint8Array | string): string {
    this.#pending += typeof output === 'string' ? output : this.#decoder.write(output)
    if (this.#pending.length < PIECE_CHARS + this.#reach) return ''
    return this.#release(this.#pending.length - this.#reach)
  }

  /** Answers the rest. */
  end(): string {
    this.#pending += this.#decoder.end()
    return this.#release(this.#pending.length)
  }

  /** Answers the output up to there, or up to a secret that goes on beyond. */
  #release(limit: number): string {
    let masked = ''
    let position = 0
    let end = limit
    for (const [from, to] of this.#find(this.#pending)) {
      if (to > limit) {
        end = Math.min(limit, from)
        break
      }
      masked += this.#pending.slice(position, from) + this.#marker
      position = to
    }
    masked += this.#pending.slice(position, end)
    this.#pending = this.#pending.slice(end)
    return masked
  }

  /** Where secrets stand, in their order. Those that overlap are one. */
  #find(text: string): [from: number, to: number][] {
    const line = joinLines(text)
    const found: [number, number][] = []
    for (const form of this.#forms) {
      for (let at = line.indexOf(form); at !== -1; at = line.indexOf(form, at + form.length)) {
        found.push([at, at + form.length])
      }
    }
    const merged: [number, number][] = []
    for (const [from, to] of found.toSorted((one, other) => one[0] - other[0])) {
      const last = merged.at(-1)
      if (last && from < last[1]) last[1] = Math.max(last[1], to)
      else merged.push([from, to])
    }
    return line.length === text.length ? merged : withLineBreaks(merged, text)
  }
}

/** Translates places of a text without line breaks into those of the text with them. */
function withLineBreaks(places: readonly [number, number][], text: string): [number, number][] {
  const breaks = /[\r\n]/g
  let skipped = 0
  let next = places.length > 0 ? (breaks.exec(text)?.index ?? Infinity) : Infinity
  const locate = (position: number) => {
    while (next <= position + skipped) {
      skipped++
      next = breaks.exec(text)?.index ?? Infinity
    }
    return position + skipped
  }
  return places.map(([from, to]) => [locate(from), locate(to - 1) + 1])
}

function joinLines(text: string): string {
  return text.replaceAll(/[\r\n]+/g, '')
}
