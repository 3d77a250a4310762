/*
 * Collects secrets from a folder of SOPS-encrypted notes and JSON files and returns them as one
 * flat list. Decryption is left to `extractFromSops`, which gets a reader for the kind of file:
 * one works on the sections of a note, the other walks a JSON tree. Both decide by key names what
 * is secret, and both build their results through `describe`, which sets names and enforces length
 * limits. Nothing is shared between files, and an error in one rejects the whole call.
 */
import { lstat, realpath } from 'node:fs/promises'
import { isAbsolute } from 'node:path'
import { isRecord, SECRET_KEY } from '@loomdesk/engine-shared'
import { LONGEST_ENTRY_NAME, LONGEST_SECRET } from '@loomdesk/ipc/constants/vault'
import { extractFromSops, findSopsFiles } from './sopsFiles.ts'
import { splitSections } from './sopsImport.ts'

/** A secret that was found in somebody's encrypted files. */
export interface Credential {
  name: string
  group: string
  /** Exactly as it stood there: keys without their last line feed do not load. */
  value: string
  username?: string
  file: string
  /**
   * The key that the value stood under, or an empty text for a code block or a whole section.
   */
  field: string
}

/**
 * Longer usernames are cut, whereas a value that is too long is an error.
 */
const LONGEST_USERNAME = 500

/** The first of these names what an object is about. */
const LABEL_KEYS = ['name', 'title', 'label', 'service', 'site', 'nombre', 'servicio']
const USERNAME_KEY = /^(?:user(?:[_-]?name)?|login|e-?mail|usuario|correo)$/i
const OTHER_SECRET_KEY = /^(?:pin|pass|key|clave|contraseña)$/i
/** Names that look like those of secrets and are none. */
const PLAIN_KEY = /public|hint|expir|(?:[_-]id|Id|_at|[_-]?url|[_-]?type)$/i

/** Reads the encrypted notes and JSON files of a folder. */
export async function readCredentials(directory: string): Promise<Credential[]> {
  if (!isAbsolute(directory)) throw new Error('Use an absolute directory path.')
  // `lstat` doesn't follow a link, so a link to a directory is refused here. Links further up the
  // path are allowed, and `realpath` resolves them next.
  if (!(await lstat(directory)).isDirectory()) throw new Error('Use a directory without symbolic links.')
  const root = await realpath(directory)
  const notes = await findSopsFiles(root)
  const records = await findSopsFiles(root, { ending: '.enc.json', most: Infinity })
  if (notes.length + records.length === 0) throw new Error('No encrypted .enc.md or .enc.json files were found.')
  const credentials: Credential[] = []
  for (const file of notes) credentials.push(...(await extractFromSops(file, readNotes)))
  for (const file of records) credentials.push(...(await extractFromSops(file, readRecords, 'json')))
  return credentials
}

/**
 * Takes from each section the blocks of code and the lines like "password: …", or else all that stands below its
 * heading.
 */
function readNotes(text: string, file: string): Credential[] {
  return splitSections(text, file).flatMap(({ name, value: section }) => {
    const body = section.slice(section.indexOf('\n') + 1)
    // The closing fence must repeat the opening one. A block keeps its last line feed, since the
    // capture ends with it.
    const blocks = Array.from(body.matchAll(/^(`{3,}|~{3,})[^\n]*\n([^]*?\n)\1/gm), ([, , block = '']) => block)
    // Accepts list marks and bold text: "- **pin**: 4711" gives "pin" and "4711". A key is a
    // single word, so "my pin: 4711" is no field.
    const lines = body.split('\n').map((line) => /^[\s*-]*([\p{L}_-]+)\W*:\W*?\s(\S.*)$/u.exec(line))
    const fields = lines.flatMap((match) => (match ? [[match[1]!, match[2]!] as const] : []))
    const username = fields.find(([key]) => USERNAME_KEY.test(key))?.[1]
    const found: (readonly [field: string, value: string])[] = [
      ...blocks.map((block) => ['', block] as const),
      ...(blocks.length === 0 ? fields.filter(([key]) => isSecretKey(key)) : []),
    ]
    // A section with nothing but a username line also ends up here, and its whole body becomes the
    // value.
    if (found.length === 0 && body.trim() !== '') found.push(['', body])
    return found.map(([field, value]) => describe({ names: [name, field], value, username, file, field }))
  })
}

function readRecords(text: string, file: string): Credential[] {
  const credentials: Credential[] = []
  const walk = (value: unknown, context: string): void => {
    if (Array.isArray(value)) {
      // Items count from 1: the pin in {"accounts":[{"pin":"0042"}]} is named "accounts #1 · pin".
      for (const [index, item] of value.entries()) walk(item, `${context} #${index + 1}`.trim())
      return
    }
    if (!isRecord(value)) return
    const entries = Object.entries(value)
    const label = LABEL_KEYS.map((key) => value[key]).find((text_) => typeof text_ === 'string' && text_.trim() !== '')
    const place = typeof label === 'string' ? label.trim() : context
    // Only a username in the same object counts; nested objects don't inherit it.
    const [, username] = entries.find(([key, text_]) => USERNAME_KEY.test(key) && typeof text_ === 'string') ?? []
    for (const [field, item] of entries) {
      if (typeof item === 'object') walk(item, [place, field].filter(Boolean).join(' · '))
      else if (typeof item === 'string' && item.trim() !== '' && isSecretKey(field)) {
        credentials.push(describe({ names: [place, field], value: item, username: username as string, file, field }))
      }
    }
  }
  walk(parseRecords(text, file), '')
  return credentials
}

function parseRecords(text: string, file: string): unknown {
  try {
    return JSON.parse(text, keepDigits)
  } catch {
    // The parser's own message quotes the text.
    throw new Error(`${file} holds no JSON.`)
  }
}

/** Keeps numbers as texts: one of twenty digits would lose its last ones. */
function keepDigits(_: string, value: unknown, { source }: { source?: string } = {}): unknown {
  return typeof value === 'number' ? source : value
}

function isSecretKey(key: string): boolean {
  // A plain name wins over a secret one, whichever pattern matched.
  return (SECRET_KEY.test(key) || OTHER_SECRET_KEY.test(key)) && !PLAIN_KEY.test(key)
}

function describe({
  names,
  value,
  username,
  file,
  field,
}: Pick<Credential, 'field' | 'file' | 'value'> & { names: string[]; username: string | undefined }): Credential {
  const name = names.filter(Boolean).join(' · ').slice(0, LONGEST_ENTRY_NAME)
  // Cutting the value would store a secret that doesn't work. The message names the entry and
  // file, never the value.
  if (value.length > LONGEST_SECRET) throw new Error(`"${name}" in ${file} is too long for a secret.`)
  const group = file.replace(/\.enc\.(?:json|md)$/, '').slice(0, LONGEST_ENTRY_NAME)
  return { name, group, value, ...(username && { username: username.slice(0, LONGEST_USERNAME) }), file, field }
}
