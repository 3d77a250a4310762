/*
 * Keeps each design as a package file named after its id, in one folder that also holds the
 * preference of the person. Changes run under a lock on that folder, so what they check still
 * holds when they write. A rewrite reads the package, compares its digest with the one that the
 * caller saw, applies a function to the parts and writes the whole package again. The default mark
 * lies in the manifest of each design, so marking one means rewriting any other that has the mark
 * for the same place. What applies somewhere is the preferred design if it fits there, and
 * otherwise the nearest default.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { hasErrorCode, StoredFile, withFileLock } from '@loomdesk/engine-shared/storage'
import {
  DesignColor,
  type DesignItem,
  type DesignScopeKind,
  type UnreadablePackage,
} from '@loomdesk/ipc/areas/artifacts'
import { z } from 'zod'
import { writeChecked } from '../documents/index.ts'
import { failure, ioFailure, refusal } from './artifactError.ts'
import { BUILTIN_DESIGNS, BUILTIN_STYLES, BUILTIN_TEMPLATE } from './builtinDesigns.ts'
import { withDesignColor } from './designColor.ts'
import {
  appliesTo,
  contextOf,
  describeScope,
  type DesignContext,
  designScopesForContext,
  NOWHERE,
  PRECEDENCE,
  scopeFrom,
  scopeKey,
} from './designScopes.ts'
import type { DesignManifest } from './manifests.ts'
import { type ListedPackage, type PackageFile, PackageFolders, readPackageFile } from './packageFolder.ts'
import { DESIGN_EXTENSION, type DesignParts, readDesignPackage, writeDesignPackage } from './packages.ts'
import { replaceTexts, type TextEdit } from './replaceTexts.ts'

/**
 * Null is a stored answer that nothing is chosen, while an absent key leaves the earlier choice
 * alone when preferences are merged.
 */
const Preference = z.looseObject({
  designId: z.string().nullable().optional(),
  color: DesignColor.nullable().optional(),
})
type Preference = z.infer<typeof Preference>

interface Needs {
  dataDir: string
  now(): number
  /** Puts files where the person can get them back. */
  moveToTrash(paths: readonly string[]): Promise<void>
  /** Told of the design that has changed, or that is preferred now. */
  onChange(designId: string): void
}

/** A picture or a font that a layout uses. */
export interface NewAsset {
  name: string
  bytes: Uint8Array
}

interface NewDesign {
  name: string
  /** The kind of place where the design applies. `context` has to hold the id of one. */
  scope: DesignScopeKind
  context: DesignContext
  template: string
  styles: string
  assets?: readonly NewAsset[] | undefined
  isDefault?: boolean | undefined
}

/** Texts are given whole, or as edits. */
interface DesignChanges {
  name?: string | undefined
  template?: string | undefined
  templateEdits?: readonly TextEdit[] | undefined
  styles?: string | undefined
  stylesEdits?: readonly TextEdit[] | undefined
  /** Added, or in the place of those with the same name. */
  assets?: readonly NewAsset[] | undefined
  removeAssets?: readonly string[] | undefined
}

/**
 * What a listing needs of a package: the manifest and the names of the assets, without their bytes
 * or the texts.
 */
interface Facts {
  manifest: DesignManifest
  assets: string[]
}

/**
 * Keeps the designs of all places, of which each has at most one default. Everybody may change any of them: its scope only says
 * where it can be the default.
 */
export class DesignStore {
  readonly directory: string
  readonly #needs: Needs
  readonly #preference: StoredFile<Preference>
  readonly #packages = new PackageFolders<Facts>({
    extension: DESIGN_EXTENSION,
    folderName: 'la carpeta de diseños',
    // A package whose file name is not its id fails here, and the listing then names it among the
    // invalid ones.
    read: async (bytes, fileName) => takeFacts(await readOwnPackage(bytes, fileName)),
  })

  constructor(needs: Needs) {
    this.#needs = needs
    this.directory = join(needs.dataDir, 'layouts')
    this.#preference = new StoredFile(join(this.directory, 'preference.json'), { schema: Preference, empty: {} })
  }

  async list(): Promise<{ items: DesignItem[]; invalid: UnreadablePackage[] }> {
    const { packages, invalid } = await this.#packages.list(this.directory)
    // Names may repeat, so the id settles ties and keeps the order the same from one listing to
    // the next.
    const items = packages.map(toItem).toSorted((a, b) => a.name.localeCompare(b.name) || a.id.localeCompare(b.id))
    return { items, invalid }
  }

  /** Lists the designs that apply in a place. */
  async available(context: DesignContext): Promise<DesignItem[]> {
    const { items } = await this.list()
    return items.filter(({ scope }) => appliesTo(scope, context))
  }

  async read(designId: string): Promise<{ item: DesignItem; parts: DesignParts }> {
    const { content, ...file } = await this.#readFile(designId)
    const parts = await readOwnPackage(content, file.fileName)
    return { item: toItem({ ...file, facts: takeFacts(parts) }), parts }
  }

  /** What a new artifact gets there. Null when nobody has chosen anything for that place. */
  async effectiveFor(context: DesignContext): Promise<DesignItem | null> {
    const available = await this.available(context)
    const { designId } = this.preferences()
    // The search covers just the designs that apply here. A preferred design of project p1 is
    // passed over in p2, and so is one that has been deleted; the defaults then decide.
    const preferred = available.find(({ id }) => id === designId)
    if (preferred) return preferred
    // The latest change comes first, so if two designs of one place are both marked, the newer one
    // wins. The times are ISO texts in UTC, which sort as text in the order of time.
    const defaults = available
      .filter(({ isDefault }) => isDefault)
      .toSorted((a, b) => (a.updatedAt < b.updatedAt ? 1 : -1))
    // With defaults for the folder and globally, the nearest kind is "folder". Without any default
    // it is undefined, which matches no design, and the answer is null.
    const nearest = PRECEDENCE.find((kind) => defaults.some(({ scope }) => scope.kind === kind))
    return defaults.find(({ scope }) => scope.kind === nearest) ?? null
  }

  async create({ name, scope, context, assets = [], isDefault = false, ...layout }: NewDesign): Promise<DesignItem> {
    return this.#change(async () => {
      // Throws when the context lacks the id that the scope needs, before anything is packed or
      // unmarked.
      const ambito = scopeFrom(scope, context)
      const manifest = { ...this.#newManifest(name), ambito, porDefecto: isDefault }
      return this.#add({ ...layout, manifest, assets: new Map(assets.map((asset) => [asset.name, asset.bytes])) })
    })
  }

  async update(designId: string, changes: DesignChanges, expectedDigest?: string): Promise<DesignItem> {
    const { name, template, templateEdits = [], styles, stylesEdits = [], assets = [], removeAssets = [] } = changes
    // An empty text counts as given, so styles of '' clear the styles instead of meaning no
    // change.
    const isWhole = [name, template, styles].some((text) => text !== undefined)
    if (!isWhole && [templateEdits, stylesEdits, assets, removeAssets].every(({ length }) => length === 0)) {
      throw refusal('Nada que cambiar en el diseño')
    }
    if (template !== undefined && templateEdits.length > 0) {
      throw refusal('Pasa la plantilla entera o reemplazos por partes, no las dos cosas')
    }
    if (styles !== undefined && stylesEdits.length > 0) {
      throw refusal('Pasa los estilos enteros o reemplazos por partes, no las dos cosas')
    }
    return this.#change(() =>
      this.#rewrite(designId, expectedDigest, (parts) => {
        // A copy, so that the parts that were read stay as they were while assets are removed and
        // added.
        const kept = new Map(parts.assets)
        // Removal comes before adding, so a name in both lists ends up with the new bytes. A name
        // that the design lacks stops the whole change before anything is written.
        for (const asset of removeAssets) {
          if (!kept.delete(asset)) throw refusal(`El diseño no tiene el asset "${asset}"`)
        }
        for (const asset of assets) kept.set(asset.name, asset.bytes)
        return {
          manifest: { ...parts.manifest, ...(name !== undefined && { nombre: name.trim() }) },
          template: template ?? replaceTexts(parts.template, templateEdits, 'templateEdits'),
          styles: styles ?? replaceTexts(parts.styles, stylesEdits, 'stylesEdits'),
          assets: kept,
        }
      }),
    )
  }

  /** Moves a design to a place of another kind. Without a context, it can only go to places that it knows. */
  async setScope(
    designId: string,
    kind: DesignScopeKind,
    { context, expectedDigest }: { context?: DesignContext | undefined; expectedDigest?: string | undefined } = {},
  ): Promise<DesignItem> {
    return this.#change(async () => {
      // Listed beforehand because the function given to the rewrite cannot wait. The lock is held
      // throughout, so the list still holds when it is used.
      const { items } = await this.list()
      return this.#rewrite(designId, expectedDigest, (parts) => {
        const { ambito: before, porDefecto } = parts.manifest
        // Without a context, the ids that the design remembers serve as the place. A design that
        // never had a project id therefore cannot go to a project this way.
        const ambito = scopeFrom(kind, context ?? contextOf(describeScope(before)), before)
        const key = scopeKey(describeScope(ambito))
        // The default that is already there keeps its mark and the arriving design gives up its
        // own. With setDefault it is the other way round: the named design takes the mark.
        const isTaken = items.some(
          ({ id, isDefault, scope }) => id !== designId && isDefault && scopeKey(scope) === key,
        )
        return { ...parts, manifest: { ...parts.manifest, ambito, porDefecto: porDefecto && !isTaken } }
      })
    })
  }

  async setDefault(designId: string, isDefault: boolean, expectedDigest?: string): Promise<DesignItem> {
    return this.#change(async () => {
      const { item } = await this.read(designId)
      // Checked before the others lose their marks. Otherwise a call with an outdated digest would
      // fail only after it had left the place without a default.
      requireDigest(item, expectedDigest)
      if (isDefault) await this.#unmarkOthers(item)
      return this.#rewrite(designId, item.digest, (parts) => {
        return { ...parts, manifest: { ...parts.manifest, porDefecto: isDefault } }
      })
    })
  }

  /** Copies one of the person's designs or a built-in one, which is the first one where none is named. */
  async copy(designId: string | undefined, name: string, color?: string | null): Promise<DesignItem> {
    // Built-in designs are looked for first. If no id is given, the first of them is found here,
    // so the code after this branch has an id.
    const builtin = BUILTIN_DESIGNS.find(({ id }) => id === (designId ?? BUILTIN_DESIGNS[0]!.id))
    if (builtin) {
      const styles = withDesignColor(BUILTIN_STYLES + builtin.styles, color)
      // This goes through create, which takes the lock itself, so the branch stays outside the
      // locked section below.
      return this.create({ name, scope: 'global', context: NOWHERE, template: BUILTIN_TEMPLATE, styles })
    }
    return this.#change(async () => {
      const { parts } = await this.read(designId!)
      // The order of the spreads matters: the new id, name and times replace those of the
      // original, while its scope stays. The mark is cleared so that a copy does not take the
      // place of the default.
      const manifest = { ...parts.manifest, ...this.#newManifest(name), porDefecto: false }
      return this.#add({ ...parts, manifest, styles: withDesignColor(parts.styles, color) })
    })
  }

  /** Moves a design to the trash. */
  async delete(designId: string, expectedDigest?: string): Promise<void> {
    // The preference is left alone. If it names this design, effectiveFor no longer finds it and
    // goes on to the defaults.
    await this.#change(async () => {
      const file = await this.#readFile(designId)
      requireDigest(file, expectedDigest)
      await this.#needs.moveToTrash([file.path])
    })
    this.#needs.onChange(designId)
  }

  preferences(): Preference {
    return this.#preference.read()
  }

  /** What is not given stays as it was. */
  async setPreference(chosen: Preference): Promise<void> {
    const { designId } = await this.#change(async () => {
      // A design has to be readable in the folder before it can be preferred. Null and undefined
      // skip this.
      if (chosen.designId != null) await this.#readFile(chosen.designId)
      // Merged over the stored value: a design id stored earlier stays when just a colour is
      // given.
      return this.#preference.change((before) => ({ ...before, ...chosen }))
    })
    // The listener expects an id, so the first built-in design stands in when none is preferred.
    this.#needs.onChange(designId ?? BUILTIN_DESIGNS[0]!.id)
  }

  /** Keeps other processes from changing designs meanwhile: a place must not get two defaults. */
  async #change<T>(section: () => Promise<T>): Promise<T> {
    // The folder has to exist before the lock on it can be taken, which matters for the very first
    // design.
    try {
      mkdirSync(this.directory, { recursive: true })
    } catch (error) {
      throw ioFailure('crear', 'la carpeta de diseños ', this.directory, error)
    }
    return withFileLock(this.directory, section)
  }

  /**
   * Expects the caller to hold the lock, as do the other private methods that write. They do not
   * take it themselves, so call them from inside a section given to #change.
   */
  async #rewrite(
    designId: string,
    expectedDigest: string | undefined,
    change: (parts: DesignParts) => DesignParts,
  ): Promise<DesignItem> {
    const { item, parts } = await this.read(designId)
    requireDigest(item, expectedDigest)
    const changed = change(parts)
    // Set after the change, so every rewrite moves the time forward, even one that just takes away
    // a mark.
    const manifest = { ...changed.manifest, actualizado: this.#timestamp() }
    // Passes on the digest that was read a moment ago, even if the caller gave none, so the write
    // is tied to the contents that the change was based on.
    return this.#write(await pack({ ...changed, manifest }), item.digest)
  }

  async #add(parts: DesignParts): Promise<DesignItem> {
    // Packed first: if that fails, the previous default design keeps its mark.
    const packed = await pack(parts)
    const { ambito, porDefecto, id } = parts.manifest
    // Unmarking comes before the write. A failure between the two leaves the place without a
    // default rather than with two.
    if (porDefecto) await this.#unmarkOthers({ id, scope: describeScope(ambito) })
    // No digest is expected, since the id is newly made and there is no earlier version to
    // compare.
    return this.#write(packed)
  }

  async #unmarkOthers({ id, scope }: Pick<DesignItem, 'id' | 'scope'>): Promise<void> {
    const { items } = await this.list()
    const key = scopeKey(scope)
    for (const other of items) {
      // Skips the design itself, unmarked ones and those of other places. The keys "proyecto:p1"
      // and "proyecto:p2" differ, so each project keeps its own default.
      if (other.id === id || !other.isDefault || scopeKey(other.scope) !== key) continue
      await this.#rewrite(other.id, other.digest, (parts) => {
        return { ...parts, manifest: { ...parts.manifest, porDefecto: false } }
      })
    }
  }

  async #write({ parts, bytes }: PackedDesign, expectedDigest?: string): Promise<DesignItem> {
    const { id } = parts.manifest
    const path = this.#pathOf(id)
    const { dataDir, onChange } = this.#needs
    const label = basename(path)
    await writeChecked({ dataDir, locate: () => path, label, expectedDigest, encode: () => bytes })
    // Told once per written file, while the lock is still held. If setDefault takes the mark from
    // another design, the listener hears of that one first and then of the new default.
    onChange(id)
    // Read back from the disk, so the digest and size in the answer are those of the file as it
    // now is, ready for the next change.
    const { item } = await this.read(id)
    return item
  }

  async #readFile(designId: string): Promise<PackageFile & { content: Buffer }> {
    const path = this.#pathOf(designId)
    // An id is never a way to other folders.
    const isName = designId !== '' && !/[/\\\0]/.test(designId)
    if (!isName || !existsSync(path)) throw missingDesign(designId)
    // The file can disappear between the check above and this read, for example when the person
    // deletes it. That gives the same error as a design that never existed.
    return readPackageFile(path).catch((error: unknown) => {
      throw hasErrorCode(error, 'ENOENT') ? missingDesign(designId) : error
    })
  }

  #pathOf(designId: string): string {
    return join(this.directory, designId + DESIGN_EXTENSION)
  }

  /**
   * Leaves out the scope and the mark, which the callers add. Both times come from one reading of
   * the clock, so a new design has equal ones.
   */
  #newManifest(name: string): Pick<DesignManifest, 'version' | 'id' | 'nombre' | 'creado' | 'actualizado'> {
    const now = this.#timestamp()
    return { version: 1, id: randomUUID(), nombre: name.trim(), creado: now, actualizado: now }
  }

  #timestamp(): string {
    return new Date(this.#needs.now()).toISOString()
  }
}

/**
 * The parts stay beside the bytes because the write takes the id, and with it the path, from the
 * manifest.
 */
interface PackedDesign {
  parts: DesignParts
  bytes: Uint8Array
}

async function pack(parts: DesignParts): Promise<PackedDesign> {
  return { parts, bytes: await writeDesignPackage(parts, parts.manifest.id + DESIGN_EXTENSION) }
}

/** Reads a design. Fails for a copy that somebody made in the folder, which has the id of another one. */
async function readOwnPackage(bytes: Uint8Array, fileName: string): Promise<DesignParts> {
  const parts = await readDesignPackage(bytes, fileName)
  const { id } = parts.manifest
  // The name without its extension has to equal the id: "abc.loomdesign" must hold the id abc.
  // Otherwise two files could claim one id, and a change to that id would reach just one of them.
  if (fileName.slice(0, -DESIGN_EXTENSION.length) === id) return parts
  const reason = `its id is ${id}`
  throw failure('invalid_operation', `"${fileName}" no se llama como su id, ${id}`, [
    'package',
    { name: fileName, reason },
  ])
}

function takeFacts({ manifest, assets }: DesignParts): Facts {
  // Sorted, so the order in which assets were added does not show.
  return { manifest, assets: [...assets.keys()].toSorted() }
}

/**
 * The scopes on offer come from the ids that the design remembers, not from where the caller is.
 * One that knows a folder and a session offers global, folder and session.
 */
function toItem({ facts: { manifest, assets }, fileName, bytes, digest }: ListedPackage<Facts>): DesignItem {
  const scope = describeScope(manifest.ambito)
  return {
    id: manifest.id,
    name: manifest.nombre,
    scope,
    isDefault: manifest.porDefecto,
    availableScopes: designScopesForContext(contextOf(scope)),
    assets,
    createdAt: manifest.creado,
    updatedAt: manifest.actualizado,
    fileName,
    bytes,
    digest,
  }
}

/**
 * Without an expected digest the caller accepts whatever version is there, and the check is
 * skipped.
 */
function requireDigest({ digest }: { digest: string }, expectedDigest: string | undefined): void {
  if (expectedDigest === undefined || digest === expectedDigest) return
  throw failure('conflict', 'El diseño cambió desde la lectura', ['designChanged'])
}

function missingDesign(designId: string): Error {
  return failure('not_found', `No existe el diseño ${designId}`, ['noDesign'])
}
