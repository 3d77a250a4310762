/*
 * Checks that packages survive a round trip through writing and reading, and that malformed ones
 * are refused with a message naming the reason. The round trip uses the real writer, while most
 * refusals need archives which that writer would not produce, so a helper builds them entry by
 * entry and can state false sizes. The cases compare only a part of each message. The rules for
 * entry names are also tested directly, without an archive.
 */
import { deflateRawSync, crc32 } from 'node:zlib'
import { Uint8ArrayReader, Uint8ArrayWriter, ZipWriter } from '@zip.js/zip.js/index-native.js'
import { describe, expect, test } from 'vitest'
import {
  type ArtifactParts,
  findNameProblem,
  PACKAGE_LIMITS,
  readArtifactManifest,
  readArtifactPackage,
  readDesignPackage,
  writeArtifactPackage,
} from './packages.ts'

const parts: ArtifactParts = {
  manifest: {
    version: 1,
    id: '0b5d3a52-6f0e-4b64-9a52-3f6d1a1e0c11',
    titulo: 'Ventas',
    dueño: { tipo: 'sesion', sessionId: 's', projectId: null },
    diseño: null,
    categoria: null,
    exportaciones: [],
    creadoPor: 'agente',
    creado: '2026-05-01T10:00:00.000Z',
  },
  template: '<h1>{{titulo}}</h1>{{contenido}}',
  content: '<p>Año</p>',
  styles: '',
  assets: new Map([['logo.png', Uint8Array.of(1, 2, 3)]]),
}
/**
 * The smallest set of entries that reads as an artifact. Cases spread it and replace, add or drop
 * one entry, so that a single thing is wrong.
 */
const files = {
  'manifest.json': JSON.stringify(parts.manifest),
  'template.html': parts.template,
  'content.html': parts.content,
  'styles.css': '',
}

/**
 * `claimed` overrides the uncompressed size written for an entry: with `{ 'manifest.json': 5 }`
 * the archive says 5 bytes while the deflated data holds the whole manifest.
 */
async function zip(entries: Record<string, string>, claimed: Record<string, number> = {}): Promise<Uint8Array> {
  const archive = new ZipWriter(new Uint8ArrayWriter(), { extendedTimestamp: false, dataDescriptor: false })
  for (const [name, text] of Object.entries(entries)) {
    const [content, uncompressedSize] = [Buffer.from(text), claimed[name] ?? Buffer.byteLength(text)]
    // With `passThrough` the library stores the bytes as they come and takes size and checksum
    // from here. Method 8 is deflate, which matches `deflateRawSync`. The checksum is that of the
    // real content, so a false size is the only lie.
    const options = { passThrough: true, compressionMethod: 8, uncompressedSize, signature: crc32(content) }
    await archive.add(name, new Uint8ArrayReader(deflateRawSync(content)), options)
  }
  return archive.close()
}

test('a package comes back as it was written, and its fields of a newer version with it', async () => {
  // `etiquetas` is a field that the manifest type lacks. It must outlast reading, or a package
  // saved again would lose it.
  const newer = { ...parts, manifest: { ...parts.manifest, etiquetas: ['x'] } }
  const bytes = await writeArtifactPackage(newer, 'a.loomart')
  const read = await readArtifactPackage(bytes, 'a.loomart')
  // Maps and byte arrays are spread into plain arrays, so that names and byte values are compared
  // and not the class that holds the bytes.
  expect({ ...read, assets: [...read.assets].map(([name, content]) => [name, [...content]]) }).toEqual({
    ...newer,
    assets: [['logo.png', [1, 2, 3]]],
  })
  expect(await readArtifactManifest(bytes, 'a.loomart')).toEqual(newer.manifest)
})

describe('a package is refused that', () => {
  // Each archive goes through the reader that unpacks the manifest alone, which shows that the
  // other entries are judged too. Some cases depend on the order of checks: 100001 spaces are no
  // JSON either, but the size is reported first, and the 201 entries are empty, so no size limit
  // is met before the count.
  test.each<[string, () => Promise<Uint8Array> | Uint8Array, string]>([
    ['is no archive', () => Buffer.from('text'), 'El paquete "a.loomart" no sirve'],
    ['is too large', () => new Uint8Array(PACKAGE_LIMITS.maxPackageBytes + 1), 'bytes, max 20971520'],
    ['leaves its folder', () => zip({ ...files, '../x': '' }), 'entry name escapes the package: "../x"'],
    [
      'lies about a size',
      () => zip({ ...files }, { 'manifest.json': 5 }),
      'entry "manifest.json" is damaged, or does not match its size',
    ],
    ['claims a huge entry', () => zip({ x: '' }, { x: 11e6 }), 'entry "x" is 11000000 bytes, max 10485760'],
    [
      'has too many entries',
      () => zip(Object.fromEntries(Array.from({ length: 201 }, (_, index) => [`${index}`, '']))),
      'more than 200 entries',
    ],
    ['has a huge manifest', () => zip({ 'manifest.json': ' '.repeat(100_001) }), 'manifest.json is 100001 bytes'],
    ['has a broken manifest', () => zip({ ...files, 'manifest.json': '{' }), 'manifest.json is not JSON'],
    ['has a manifest without its title', () => zip({ 'manifest.json': '{"version":1}' }), 'titulo: '],
  ])('%s', async (_, make, reason) => {
    const bytes = await make()
    await expect(readArtifactManifest(bytes, 'a.loomart')).rejects.toThrow(reason)
  })

  test('names an entry twice', async () => {
    // An archive with two equal names is made by renaming one in the finished bytes. Both names
    // have six characters, so no offset moves, and latin1 maps each byte to one character and
    // back, which keeps the compressed data intact.
    const bytes = Buffer.from(await zip({ ...files, 'aa.txt': '', 'ab.txt': '' }))
    const text = bytes.toString('latin1').replaceAll('ab.txt', 'aa.txt')
    await expect(readArtifactManifest(Buffer.from(text, 'latin1'), 'a.loomart')).rejects.toThrow(
      'duplicated entry "aa.txt"',
    )
  })

  test('lacks its content, has one as a design, or no place for it', async () => {
    const { 'content.html': _, ...withoutContent } = files
    await expect(readArtifactPackage(await zip(withoutContent), 'a')).rejects.toThrow('content.html is missing')
    // Carries the fields of a design as well, because the manifest is parsed before the search for
    // `content.html`. With an invalid one the test would meet another error.
    const design = {
      ...parts.manifest,
      nombre: '',
      ambito: { tipo: 'global' },
      porDefecto: false,
      actualizado: parts.manifest.creado,
    }
    const bytes = await zip({ ...files, 'manifest.json': JSON.stringify(design) })
    await expect(readDesignPackage(bytes, 'd')).rejects.toThrow('a design has no content.html')
    // The parts are checked before any promise exists, so the call itself throws. That is why
    // these two expectations wrap it in a function and await nothing.
    expect(() => writeArtifactPackage({ ...parts, template: '' }, 'a')).toThrow('has no {{contenido}} slot')
    const assets = new Map([['a/b.png', Uint8Array.of()]])
    expect(() => writeArtifactPackage({ ...parts, assets }, 'a')).toThrow('invalid asset name "assets/a/b.png"')
  })
})

// 513 characters are one more than allowed. `a//b` fails for its empty middle segment, while the
// single slash that ends `assets/` marks a folder and is accepted.
test.each([
  ['', 'empty entry name'],
  ['x'.repeat(513), 'entry name too long'],
  ['a\0', 'NUL in entry name'],
  [String.raw`a\b`, 'backslash in entry name'],
  ['/a', 'absolute entry name'],
  ['c:a', 'absolute entry name'],
  ['a/./b', 'entry name escapes the package'],
  ['a//b', 'entry name escapes the package'],
  ['assets/', undefined],
])('the name %j of an entry has the problem %s', (name, problem) => {
  expect(findNameProblem(name)).toBe(problem)
})
