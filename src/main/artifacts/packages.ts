/*
 * Turns the bytes of a zip archive into the parts of an artifact or a design, and such parts back
 * into bytes, all in memory. Reading first judges the size of the archive, then the name and
 * claimed size of its entries, and only then unpacks them into a map from entry name to bytes, out
 * of which manifest, texts and assets are taken. Writing builds the same kind of map and holds it
 * to the same limits before compressing. Refusals of a package leave here as one kind of error
 * that carries its label.
 */
import { formatError } from '@loomdesk/engine-shared'
import type { FileEntry } from '@zip.js/zip.js/index-native.js'
import type { z } from 'zod'
import { unpackEntry } from '../documents/index.ts'
import { failure } from './artifactError.ts'
import {
  ArtifactAssetName,
  type ArtifactManifest,
  ArtifactManifestSchema,
  type DesignManifest,
  DesignManifestSchema,
} from './manifests.ts'

export const ARTIFACT_EXTENSION = '.loomart'
export const DESIGN_EXTENSION = '.loomdesign'
const ARTIFACT_CONTENT_SLOT = '{{contenido}}'

const MB = 1024 * 1024
/**
 * `maxPackageBytes` bounds the compressed archive, 20 * 1024 * 1024 = 20971520 bytes; the entry
 * and total limits count uncompressed bytes. Reading and writing share them, so what is written
 * here is not too large to be read again.
 */
export const PACKAGE_LIMITS = {
  maxPackageBytes: 20 * MB,
  maxEntries: 200,
  maxEntryBytes: 10 * MB,
  maxTotalBytes: 40 * MB,
}
/**
 * Counted as string length, not bytes: 512 passes and 513 is refused.
 */
const MAX_NAME_LENGTH = 512
/** Listings keep and send the manifests of a whole folder, which may be that of a cloned repository. */
const MAX_MANIFEST_BYTES = 100_000

/**
 * The entries that mean something. Others are ignored by the readers, though they count towards
 * the limits and need a valid name.
 */
const ENTRIES = {
  manifest: 'manifest.json',
  template: 'template.html',
  content: 'content.html',
  styles: 'styles.css',
  assetsDir: 'assets/',
}

/** What gives an artifact its look. */
export interface Layout {
  /** HTML with the slot "{{contenido}}", and perhaps "{{titulo}}". */
  template: string
  /** CSS. */
  styles: string
  /** Pictures and fonts, which the texts call "assets/<name>". */
  assets: Map<string, Uint8Array>
}

export interface ArtifactParts extends Layout {
  manifest: ArtifactManifest
  /** HTML. */
  content: string
}

export interface DesignParts extends Layout {
  manifest: DesignManifest
}

/**
 * Unpacked bytes by full entry name, such as `assets/logo.png`. When writing, the order of
 * insertion becomes the order in the archive.
 */
type Entries = Map<string, Uint8Array>

/** Loads the library for archives when it is needed, as that takes long. */
const loadZip = () => import('@zip.js/zip.js/index-native.js')

// The label is the file's name. All messages name it.

export async function readArtifactPackage(bytes: Uint8Array, label: string): Promise<ArtifactParts> {
  const entries = await readEntries(bytes, label)
  return {
    manifest: parseManifest(entries, label, ArtifactManifestSchema),
    content: readText(entries, ENTRIES.content, label),
    ...readLayout(entries, label),
  }
}

/** Unpacks nothing else, but refuses the same packages for their shape. */
export async function readArtifactManifest(bytes: Uint8Array, label: string): Promise<ArtifactManifest> {
  return parseManifest(await readEntries(bytes, label, ENTRIES.manifest), label, ArtifactManifestSchema)
}

export async function readDesignPackage(bytes: Uint8Array, label: string): Promise<DesignParts> {
  const entries = await readEntries(bytes, label)
  const manifest = parseManifest(entries, label, DesignManifestSchema)
  // Other unexpected entries are passed over, but this one would be content that silently gets
  // lost.
  if (entries.has(ENTRIES.content)) throw packageError(label, `a design has no ${ENTRIES.content}`)
  return { manifest, ...readLayout(entries, label) }
}

/**
 * Not async on purpose of its result: a bad template, manifest or asset name throws at once, while
 * an exceeded limit rejects the promise. Callers have to expect both.
 */
export function writeArtifactPackage(parts: ArtifactParts, label: string): Promise<Uint8Array> {
  return writeEntries(packLayout(parts, label).set(ENTRIES.content, Buffer.from(parts.content)), label)
}

export function writeDesignPackage(parts: DesignParts, label: string): Promise<Uint8Array> {
  return writeEntries(packLayout(parts, label), label)
}

/** The sizes that a package claims are judged before anything is unpacked, and what then differs from them is refused. */
async function readEntries(bytes: Uint8Array, label: string, only?: string): Promise<Entries> {
  // Stays outside the `try`, since it already throws an error with the label, which would
  // otherwise be wrapped in a second one.
  requirePackageSize(bytes, label)
  try {
    const files = await listFiles(bytes)
    // Filtered only after the whole list has been judged, so a bad name elsewhere still refuses
    // the package. If `only` is not found, the map is empty and `readText` reports the entry as
    // missing.
    const wanted = only === undefined ? files : files.filter(({ filename }) => filename === only)
    return new Map(await Promise.all(wanted.map(unpack)))
  } catch (error) {
    throw packageError(label, formatError(error), error)
  }
}

/**
 * Fetches the entry still compressed and leaves the unpacking to `unpackEntry`, which also gets
 * the entry with its claims. Whatever fails there gets one message, with the first error kept as
 * its cause.
 */
async function unpack(entry: FileEntry): Promise<[string, Uint8Array]> {
  const name = entry.filename
  const { Uint8ArrayWriter } = await loadZip()
  try {
    return [name, unpackEntry(entry, await entry.getData(new Uint8ArrayWriter(), { passThrough: true }))]
  } catch (error) {
    throw new Error(`entry ${JSON.stringify(name)} is damaged, or does not match its size`, { cause: error })
  }
}

/**
 * Walks the entries one by one and stops at the first that breaks a rule. Folders are judged and
 * counted like files, but left out of the result.
 */
async function listFiles(bytes: Uint8Array): Promise<FileEntry[]> {
  const files: FileEntry[] = []
  const names = new Set<string>()
  let totalBytes = 0
  const { Uint8ArrayReader, ZipReader } = await loadZip()
  // Names are judged here, where the message can name them.
  const archive = new ZipReader(new Uint8ArrayReader(bytes), { filenameValidation: 'tolerant' })
  for await (const entry of archive.getEntriesGenerator()) {
    const { filename: name, uncompressedSize: size } = entry
    const problem = findNameProblem(name)
    if (problem !== undefined) throw new Error(`${problem}: ${JSON.stringify(name)}`)
    // A map of entries would keep just the last of two with the same name, without a word. Names
    // are compared exactly, so `a` and `A` are two entries.
    if (names.has(name)) throw new Error(`duplicated entry ${JSON.stringify(name)}`)
    names.add(name)
    if (names.size > PACKAGE_LIMITS.maxEntries) throw new Error(`more than ${PACKAGE_LIMITS.maxEntries} entries`)
    if (size > PACKAGE_LIMITS.maxEntryBytes) {
      throw new Error(`entry ${JSON.stringify(name)} is ${size} bytes, max ${PACKAGE_LIMITS.maxEntryBytes}`)
    }
    totalBytes += size
    // Judged after each addition. Five entries of 9 MB each pass the limit for one entry, but the
    // fifth brings the sum to 45 MB, over the 40 allowed.
    requireTotal(totalBytes)
    if (!entry.directory) files.push(entry)
  }
  return files
}

/**
 * Count and uncompressed sizes are judged before the work of compressing. The size of the archive
 * is known only once it is closed, so that limit comes last.
 */
async function writeEntries(entries: Entries, label: string): Promise<Uint8Array> {
  try {
    if (entries.size > PACKAGE_LIMITS.maxEntries) throw new Error(`more than ${PACKAGE_LIMITS.maxEntries} entries`)
    let totalBytes = 0
    for (const [name, { length }] of entries) {
      if (length > PACKAGE_LIMITS.maxEntryBytes) throw new Error(`entry ${JSON.stringify(name)} is too big`)
      totalBytes += length
    }
    requireTotal(totalBytes)
  } catch (error) {
    throw packageError(label, formatError(error), error)
  }
  const { Uint8ArrayReader, Uint8ArrayWriter, ZipWriter } = await loadZip()
  const archive = new ZipWriter(new Uint8ArrayWriter(), { level: 6, extendedTimestamp: false, useWebWorkers: false })
  for (const [name, content] of entries) await archive.add(name, new Uint8ArrayReader(content))
  const bytes = await archive.close()
  // Can fail although the total was accepted: 30 MB of pictures that hardly compress stay under 40
  // MB unpacked, but exceed 20 MB as a package.
  requirePackageSize(bytes, label)
  return bytes
}

/** Tells why an entry may not have this name: it could leave the folder into which somebody unpacks it. */
export function findNameProblem(name: string): string | undefined {
  if (name === '') return 'empty entry name'
  if (name.length > MAX_NAME_LENGTH) return 'entry name too long'
  if (name.includes('\0')) return 'NUL in entry name'
  if (name.includes('\\')) return 'backslash in entry name'
  // Catches a leading slash and a drive letter of either case, so `c:a` is refused even without a
  // slash.
  if (/^(?:\/|[a-z]:)/i.test(name)) return 'absolute entry name'
  // Drops one final slash, which marks a folder: `assets/` gives the single segment `assets`,
  // while `a//` still leaves an empty one and is refused.
  const segments = name.replace(/\/$/, '').split('/')
  // Whole segments are compared, so a name such as `a..b` is allowed.
  return segments.some((segment) => ['', '.', '..'].includes(segment)) ? 'entry name escapes the package' : undefined
}

function parseManifest<Manifest>(entries: Entries, label: string, schema: z.ZodType<Manifest>): Manifest {
  const text = readText(entries, ENTRIES.manifest, label)
  // Has to follow `readText`, which makes sure that the entry exists, and to precede `JSON.parse`,
  // so that an oversized manifest is never parsed.
  requireManifestSize(entries, label)
  let stored: unknown
  try {
    stored = JSON.parse(text)
  } catch (error) {
    throw packageError(label, `${ENTRIES.manifest} is not JSON`, error)
  }
  const { success, data, error } = schema.safeParse(stored)
  if (success) return data
  // One line for each problem, led by the path of its field, as in `titulo: ` and the message of
  // the schema.
  const problems = error.issues.map(({ path, message }) => `${path.join('.')}: ${message}`)
  throw packageError(label, `${ENTRIES.manifest}: ${problems.join('\n')}`)
}

function readLayout(entries: Entries, label: string): Layout {
  const assets = new Map<string, Uint8Array>()
  for (const [entry, bytes] of entries) {
    // The fixed entries are read by name below; anything else outside `assets/` is skipped.
    if (!entry.startsWith(ENTRIES.assetsDir)) continue
    // `assets/logo.png` becomes `logo.png`, the key under which `packLayout` expects it when the
    // package is written again.
    const name = entry.slice(ENTRIES.assetsDir.length)
    requireAssetName(name, label)
    assets.set(name, bytes)
  }
  return {
    template: readText(entries, ENTRIES.template, label),
    styles: readText(entries, ENTRIES.styles, label),
    assets,
  }
}

/**
 * Makes the entries that artifacts and designs have in common; `writeArtifactPackage` adds the
 * content to the returned map.
 */
function packLayout({ manifest, template, styles, assets }: ArtifactParts | DesignParts, label: string): Entries {
  if (!template.includes(ARTIFACT_CONTENT_SLOT)) {
    throw packageError(label, `the template has no ${ARTIFACT_CONTENT_SLOT} slot`)
  }
  const entries: Entries = new Map([
    [ENTRIES.manifest, Buffer.from(`${JSON.stringify(manifest, null, 2)}\n`)],
    [ENTRIES.template, Buffer.from(template)],
    [ENTRIES.styles, Buffer.from(styles)],
  ])
  // Measures the manifest as it will be stored, with its indentation and final line break, which
  // is also what a reader will measure.
  requireManifestSize(entries, label)
  for (const [name, bytes] of assets) {
    requireAssetName(name, label)
    // The prefix keeps an asset from replacing a fixed entry: one called `styles.css` is stored as
    // `assets/styles.css`.
    entries.set(ENTRIES.assetsDir + name, bytes)
  }
  return entries
}

function requireManifestSize(entries: Entries, label: string): void {
  // The assertion holds because `packLayout` has just set the manifest and `parseManifest` has
  // already read it. A new caller must make sure of it as well.
  const { length } = entries.get(ENTRIES.manifest)!
  if (length <= MAX_MANIFEST_BYTES) return
  throw packageError(label, `${ENTRIES.manifest} is ${length} bytes, max ${MAX_MANIFEST_BYTES}`)
}

function requireAssetName(name: string, label: string): void {
  if (ArtifactAssetName.safeParse(name).success) return
  throw packageError(label, `invalid asset name ${JSON.stringify(ENTRIES.assetsDir + name)}`)
}

function readText(entries: Entries, name: string, label: string): string {
  const bytes = entries.get(name)
  // Only an absent entry fails. An empty one is still an array, so a package without styles needs
  // an empty `styles.css`.
  if (!bytes) throw packageError(label, `${name} is missing`)
  // Decodes UTF-8 leniently: invalid bytes become replacement characters instead of an error, and
  // a leading byte order mark is dropped, which `JSON.parse` would reject.
  return new TextDecoder().decode(bytes)
}

function requirePackageSize({ length }: Uint8Array, label: string): void {
  const { maxPackageBytes } = PACKAGE_LIMITS
  if (length > maxPackageBytes) throw packageError(label, `${length} bytes, max ${maxPackageBytes}`)
}

/**
 * Throws a plain error without the label, so it must be called where a caller wraps it with
 * `packageError`, as both reading and writing do.
 */
function requireTotal(bytes: number): void {
  const { maxTotalBytes } = PACKAGE_LIMITS
  if (bytes > maxTotalBytes) throw new Error(`more than ${maxTotalBytes} bytes uncompressed`)
}

/**
 * Gives the reason twice: inside the message, and as data next to the label in `shown`. `cause`
 * keeps the underlying error where there is one.
 */
function packageError(label: string, reason: string, cause?: unknown): Error {
  const shown = ['package', { name: label, reason }] as const
  return failure('invalid_operation', `El paquete "${label}" no sirve: ${reason}`, shown, cause)
}
