/*
 * Keeps artifacts as package files in a working folder's documents, and lists, creates, changes,
 * exports and trashes them on behalf of a session or project view. A request reads the folder's
 * manifests anew, leaves out copies with a duplicate id, and asks for the view's place in an
 * artifact to learn whether it is visible and what may be done. A change then reads the whole
 * package, transforms its parts in memory and writes them under the digest seen in the listing.
 * After that `onChange` is told, and the answer comes from the file as it now lies on disk.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, lstatSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { formatError } from '@loomdesk/engine-shared'
import { AtomicWriteDurabilityError, hasErrorCode, writeFileAtomic } from '@loomdesk/engine-shared/storage'
import type {
  ArtifactAppearance,
  ArtifactCategory,
  ArtifactItem,
  ArtifactListing,
  ComposedArtifact,
  DesignItem,
  DesignScopeKind,
  FolderArtifactListing,
  UnreadablePackage,
} from '@loomdesk/ipc/areas/artifacts'
import { lockDocument, writeChecked } from '../documents/index.ts'
import { composeLayoutHtml, LOOM_BASE_LAYOUT, pickAssets } from '../layouts/index.ts'
import { addAssetsOf, changeAppearance, DESIGN_SAMPLE_CONTENT } from './appearance.ts'
import { failure, refusal } from './artifactError.ts'
import {
  type ArtifactPlace,
  type ArtifactView,
  describeOwner,
  designContextOf,
  findOpeningView,
  placeArtifact,
  placeOutside,
} from './artifactViews.ts'
import { type ArtifactCategoryStore, missingCategory } from './categoryStore.ts'
import { readDesignColor, withDesignColor } from './designColor.ts'
import type { DesignStore, NewAsset } from './designStore.ts'
import type { ArtifactManifest, ManifestOwner } from './manifests.ts'
import { type ListedPackage, notFile, type PackageFile, PackageFolders, readPackageFile } from './packageFolder.ts'
import {
  ARTIFACT_EXTENSION,
  type ArtifactParts,
  type Layout,
  readArtifactManifest,
  readArtifactPackage,
  writeArtifactPackage,
} from './packages.ts'
import { toSlug } from '../../shared/slug.ts'

interface Needs {
  dataDir: string
  /**
   * Milliseconds since the epoch, as `new Date` takes them.
   */
  now(): number
  /** Finds where the artifacts of a working folder lie. It fails where a link leads out of the folder's documents. */
  locateFolder(projectPath: string): string
  designs: DesignStore
  categories: ArtifactCategoryStore
  /**
   * Gets a complete page. When it rejects during an export, nothing has been written yet.
   */
  renderPdf(html: string): Promise<Uint8Array>
  /** Puts files where the person can get them back. */
  moveToTrash(paths: readonly string[]): Promise<void>
  /** Tells whether a session exists, also one that another process has made. */
  sessionExists(sessionId: string): boolean
  /** Without an id, several have changed. */
  onChange(artifactId?: string): void
}

interface NewArtifact {
  title: string
  /** HTML. */
  content: string
  /** Without one, the artifact looks like the design of its place. */
  template?: string | undefined
  /**
   * With a template, these are all the styles. Without one, they are added after those of the
   * design.
   */
  styles?: string | undefined
  /**
   * When a name occurs twice in the list, the later bytes win. Without a template, a name that the
   * design already uses is refused.
   */
  assets?: readonly NewAsset[] | undefined
  createdBy: 'agent' | 'user'
}

/** Whose artifacts go, or are counted. */
export type OwnerFilter =
  | { kind: 'session'; projectPath: string; sessionId: string }
  /** With those of all its sessions, or only of those that are gone. */
  | { kind: 'project'; projectPath: string; projectId: string; sessions: 'all' | 'gone' }

type StoredArtifact = ListedPackage<ArtifactManifest>
/**
 * A package together with what one view may do with it. The same package can have other actions in
 * another view, so a place must not be kept for a different view.
 */
type SeenArtifact = StoredArtifact & { place: ArtifactPlace }

/**
 * The artifacts of working folders, seen by a session or a project. People and agents go the same ways, so what a view may do is
 * decided here. Every change is guarded by the digest of the file: nobody overwrites what somebody else has written meanwhile.
 */
export class ArtifactLibrary {
  readonly #needs: Needs
  /**
   * A listing reads only the manifests, which become the `facts` of a package. Template, styles,
   * content and assets are read later by `readWhole`, for the one artifact that needs them.
   */
  readonly #packages = new PackageFolders({
    extension: ARTIFACT_EXTENSION,
    folderName: 'la carpeta de artefactos',
    read: readArtifactManifest,
  })

  constructor(needs: Needs) {
    this.#needs = needs
  }

  directory(projectPath: string): string {
    return this.#needs.locateFolder(projectPath)
  }

  async list(view: ArtifactView): Promise<ArtifactListing> {
    const { packages, invalid } = await this.#readFolder(view.projectPath)
    const items = newestFirst(this.#see(view, packages).map(toItem))
    try {
      // Unreadable categories do not hide the artifacts: the list comes back with an empty
      // `categories` and the text of the error. A folder that cannot be read still fails the whole
      // call, since that happens before the `try`.
      return { items, invalid, categories: await this.#needs.categories.list(view.projectPath) }
    } catch (error) {
      return { items, invalid, categories: [], categoriesError: formatError(error) }
    }
  }

  /** Lists all artifacts of the folder, whoever has them. */
  async listFolder(view: ArtifactView): Promise<FolderArtifactListing> {
    const { packages, invalid } = await this.#readFolder(view.projectPath)
    const sessionExists = remember(this.#needs.sessionExists)
    const items = packages.map((stored) => {
      // Nothing is filtered by the view here, unlike in `list`. Each item instead names the view
      // in which it can be opened, which is why it carries `openAs` and no place.
      return { ...describe(stored), openAs: findOpeningView(describeOwner(stored.facts), view, sessionExists) }
    })
    return { items: newestFirst(items), invalid }
  }

  async read(view: ArtifactView, artifactId: string): Promise<{ item: ArtifactItem; parts: ArtifactParts }> {
    const artifact = await this.#locate(view, artifactId)
    // The package is read after the listing, so this fails with a conflict when the file was
    // replaced in between. Item and parts therefore belong to the same digest.
    return { item: toItem(artifact), parts: (await readWhole(artifact)).parts }
  }

  async create(view: ArtifactView, { title, content, createdBy, ...look }: NewArtifact): Promise<ArtifactItem> {
    // The folder may lie on a disk that is mounted again later, so no empty one is made.
    if (!existsSync(view.projectPath)) throw noFolder()
    const folder = this.directory(view.projectPath)
    // `designId` goes into the manifest, and what remains is the template, styles and assets of
    // the package. The look is copied into the artifact, so a later change of the design does not
    // reach it.
    const { designId, ...layout } = await this.#layOut(view, look)
    const id = randomUUID()
    const { projectId } = view
    const manifest: ArtifactManifest = {
      version: 1,
      id,
      titulo: title.trim(),
      dueño:
        view.kind === 'session'
          ? { tipo: 'sesion', sessionId: view.sessionId, projectId }
          : { tipo: 'proyecto', projectId: view.projectId, sessionId: '' },
      diseño: designId,
      categoria: null,
      exportaciones: [],
      creadoPor: createdBy === 'agent' ? 'agente' : 'usuario',
      creado: new Date(this.#needs.now()).toISOString(),
    }
    const fileName = nameFile(title, id)
    const bytes = await writeArtifactPackage({ manifest, content, ...layout }, fileName)
    const path = join(folder, fileName)
    // No digest is given because there is no earlier file to compare with.
    await this.#write(path, undefined, bytes)
    // Read back from disk, so that digest, size and time are those of the written file and can
    // guard the caller's next change.
    const item = await this.#reread(view, path)
    this.#needs.onChange(id)
    return item
  }

  /** Shows it, also in a look that it does not have yet. */
  async compose(view: ArtifactView, artifactId: string, change: ArtifactAppearance = {}): Promise<ComposedArtifact> {
    const { item, parts } = await this.read(view, artifactId)
    // The other look exists only in memory. Nothing is written, and a preview needs no permission
    // to edit.
    const shown = await changeAppearance(parts, change, this.#needs.designs)
    const color = readDesignColor(shown.styles)
    // The key `color` is left out, not set to `undefined`, when the styles name no colour.
    return { artifact: item, html: composeArtifact(shown), ...(color !== undefined && { color }) }
  }

  async update(
    view: ArtifactView,
    artifactId: string,
    { title, content }: { title?: string | undefined; content?: string | undefined },
    expectedDigest?: string,
  ): Promise<ArtifactItem> {
    if (title === undefined && content === undefined) throw refusal('Nada que cambiar: falta title o content')
    const artifact = await this.#locateFor('edit', view, artifactId)
    // Only `undefined` keeps the old value: `content: ''` empties the artifact. The file keeps its
    // name under a new title, so the names of its exports go on matching.
    return this.#rewrite(view, artifact, expectedDigest, (parts) => ({
      ...parts,
      manifest: { ...parts.manifest, ...(title !== undefined && { titulo: title.trim() }) },
      content: content ?? parts.content,
    }))
  }

  async setOwner(
    view: ArtifactView,
    artifactId: string,
    owner: 'project' | 'session',
    expectedDigest?: string,
  ): Promise<ArtifactItem> {
    const artifact = await this.#locate(view, artifactId)
    const before = artifact.facts.dueño
    // The new owner is worked out before the action is checked, so a view without a project, or an
    // artifact without a session, gets its own message instead of the general one that the action
    // is not allowed.
    const dueño = owner === 'project' ? ownedByProject(view, before) : ownedBySession(view, before)
    requireAction(artifact, owner === 'project' ? 'moveToProject' : 'returnToSession')
    return this.#rewrite(view, artifact, expectedDigest, changeManifest({ dueño }))
  }

  /** Files it, which also gives an artifact of a session to the view's project. */
  async setCategory(
    view: ArtifactView,
    artifactId: string,
    categoryId: string | null,
    { expectedDigest }: { expectedDigest?: string | undefined } = {},
  ): Promise<ArtifactItem> {
    const artifact = await this.#locateFor('categorize', view, artifactId)
    // `null` takes the artifact out of its category and needs no lookup.
    if (categoryId !== null && !(await this.#needs.categories.has(view.projectPath, categoryId))) {
      throw missingCategory(categoryId, ' en esta carpeta')
    }
    const before = artifact.facts.dueño
    // An artifact of a session becomes the project's when the view has a project. In a view whose
    // `projectId` is null it keeps its owner, as does an artifact that belongs to a project
    // already.
    const isMoved = before.tipo === 'sesion' && view.projectId !== null
    const dueño = isMoved ? ownedByProject(view, before) : before
    return this.#rewrite(view, artifact, expectedDigest, changeManifest({ categoria: categoryId, dueño }))
  }

  /** The artifacts stay. When one cannot be changed, so does the category, and it can be deleted once more. */
  async deleteCategory(
    { projectPath }: ArtifactView,
    categoryId: string,
  ): Promise<{ categories: ArtifactCategory[]; uncategorized: number }> {
    const { categories } = this.#needs
    if (!(await categories.has(projectPath, categoryId))) throw missingCategory(categoryId)
    const { packages } = await this.#readFolder(projectPath)
    const filed = packages.filter(({ facts }) => facts.categoria === categoryId)
    // One after the other, and the category goes last. If the third of five fails, two are unfiled
    // and the category still exists; a second call finds the remaining three and reports 3. No
    // digest comes from the caller, but `#change` still compares each file with the listing.
    for (const artifact of filed) await this.#change(artifact, undefined, changeManifest({ categoria: null }))
    return { categories: await categories.remove(projectPath, categoryId), uncategorized: filed.length }
  }

  /** Counts the artifacts by their category's id, whoever has them. */
  async countByCategory({ projectPath }: ArtifactView): Promise<Map<string, number>> {
    const { packages } = await this.#readFolder(projectPath)
    const counts = new Map<string, number>()
    for (const { facts } of packages) {
      // Categories without artifacts have no entry in the map, so a reader has to take a missing
      // id as zero.
      if (facts.categoria !== null) counts.set(facts.categoria, (counts.get(facts.categoria) ?? 0) + 1)
    }
    return counts
  }

  async applyDesign(
    view: ArtifactView,
    artifactId: string,
    change: string | ArtifactAppearance,
    expectedDigest?: string,
  ): Promise<ArtifactItem> {
    // A bare string is a design id: `'abc'` means `{ designId: 'abc' }`, with no colour asked for.
    const appearance = typeof change === 'string' ? { designId: change } : change
    const artifact = await this.#locateFor('edit', view, artifactId)
    return this.#rewrite(view, artifact, expectedDigest, (parts) =>
      changeAppearance(parts, appearance, this.#needs.designs),
    )
  }

  /** Makes a design of its look, for which it is enough to see it. */
  async saveFromArtifact(
    view: ArtifactView,
    artifactId: string,
    name: string,
    scope: DesignScopeKind,
  ): Promise<DesignItem> {
    const { template, styles, assets } = (await this.read(view, artifactId)).parts
    // Only assets that the template or the styles refer to go into the design. A logo in the
    // template comes along, while a picture that appears in the content alone stays with the
    // artifact.
    const used = pickAssets(`${template}\n${styles}`, assets)
    return this.#needs.designs.create({
      name,
      scope,
      context: designContextOf(view),
      template,
      styles,
      assets: [...used].map(([asset, bytes]) => ({ name: asset, bytes })),
    })
  }

  /** Shows a design with an artifact, or with sample text. */
  async previewDesign(
    designId: string,
    shown?: { view: ArtifactView; artifactId: string },
  ): Promise<{ design: DesignItem; html: string }> {
    const { item: design, parts } = await this.#needs.designs.read(designId)
    // Without `shown` this stays undefined, and the title falls back to the design's name, the
    // content to the sample text and the assets to those of the design.
    const artifact = shown && (await this.read(shown.view, shown.artifactId)).parts
    const html = composeLayoutHtml({
      ...parts,
      title: artifact?.manifest.titulo ?? design.name,
      content: artifact?.content ?? DESIGN_SAMPLE_CONTENT,
      assets: artifact ? addAssetsOf(artifact, parts) : parts.assets,
    })
    return { design, html }
  }

  /** Puts a PDF file beside it, in the place of an earlier one. */
  async exportPdf(
    view: ArtifactView,
    artifactId: string,
    expectedDigest?: string,
  ): Promise<{ artifact: ArtifactItem; fileName: string }> {
    const artifact = await this.#locateFor('edit', view, artifactId)
    // Checked before the rendering, so that an outdated request does not cost a PDF.
    requireDigest(artifact, expectedDigest)
    const { parts, content } = await readWhole(artifact)
    const { titulo: title, exportaciones: exports } = parts.manifest
    // Rendered before anything is written: a failure here leaves package and folder as they were.
    const pdf = await this.#needs.renderPdf(composeArtifact(parts)).catch((error: unknown) => {
      throw notExported(title, error)
    })
    const fileName = `${baseName(artifact)}.pdf`
    // The new name is added to the manifest's list. A second export finds its name there already,
    // and the package is then written back with its old bytes, merely to have its digest checked.
    const listed = changeManifest({ exportaciones: [...exports, fileName] })(parts)
    // Written in any case: an artifact that has changed meanwhile does not get the PDF of its earlier text.
    const bytes = exports.includes(fileName) ? content : await writeArtifactPackage(listed, artifact.fileName)
    await this.#write(artifact.path, artifact.digest, bytes)
    // The package comes first and the PDF second. From here on the manifest may name a file that
    // is not there, which is why `exportPath` looks on the disk before it answers.
    try {
      writeFileAtomic(join(dirname(artifact.path), fileName), pdf, { sweepStaleTemporaries: false })
    } catch (error) {
      // After a durability error the file is in place all the same.
      if (!(error instanceof AtomicWriteDurabilityError)) throw notExported(title, error)
    }
    this.#needs.onChange(artifactId)
    return { artifact: await this.#reread(view, artifact.path), fileName }
  }

  async exportPath(view: ArtifactView, artifactId: string, fileName: string): Promise<string> {
    const artifact = await this.#locate(view, artifactId)
    // The caller's name is only compared with the known exports and never joined to a path, so it
    // cannot lead to another file.
    const path = exportPaths(artifact).find((known) => basename(known) === fileName)
    if (path === undefined) {
      const message = `"${fileName}" no es una exportación de "${artifact.facts.titulo}"`
      throw failure('not_found', message, ['noExport', { name: fileName }])
    }
    // `lstatSync` does not follow links, so a link with the name of an export is refused below as
    // not being a file.
    const stats = lstatSync(path, { throwIfNoEntry: false })
    if (!stats)
      throw failure('not_found', `La exportación "${fileName}" ya no existe`, ['noExport', { name: fileName }])
    if (!stats.isFile()) throw notFile(fileName)
    return path
  }

  /** Moves an artifact to the trash, with its exports. */
  async delete(view: ArtifactView, artifactId: string, expectedDigest?: string): Promise<void> {
    const artifact = await this.#locate(view, artifactId)
    if (!artifact.place.actions.delete) {
      const message = `"${artifact.facts.titulo}" no se puede borrar desde esta vista`
      throw failure('invalid_operation', message, ['notAllowed', { title: artifact.facts.titulo }])
    }
    requireDigest(artifact, expectedDigest)
    // The first digest check was against the caller's knowledge. Under the lock the file is read
    // once more and compared with the listing, so that a version written meanwhile does not go to
    // the trash in place of the one that was meant.
    await lockDocument(this.#needs.dataDir, artifact.path, async () => {
      const { digest } = await readArtifactFile(artifact)
      requireDigest(artifact, digest)
      await this.#needs.moveToTrash(listFiles(artifact))
    })
    this.#needs.onChange(artifactId)
  }

  /** An artifact that several filters match counts once. */
  async countOwned(filters: readonly OwnerFilter[]): Promise<number> {
    const found = await Promise.all(filters.map((filter) => this.#listOwned(filter)))
    // Counted by path: a file found both by a session's filter and by its project's filter with
    // `'all'` gives two hits but one entry in the set.
    return new Set(found.flat().map(({ path }) => path)).size
  }

  /** Moves them to the trash, whoever asks, and answers how many there were. It can be called again after a failure. */
  async trashOwnedBy(filter: OwnerFilter): Promise<number> {
    // The folder is listed anew on each call, so after a failure only the files that are still
    // there are moved and counted.
    const owned = await this.#listOwned(filter)
    if (owned.length === 0) return 0
    await this.#needs.moveToTrash(owned.flatMap(listFiles))
    this.#needs.onChange()
    return owned.length
  }

  /**
   * Lists the packages of a folder without copies that somebody made there. These have the id of another artifact, and
   * nobody could tell which one is meant.
   */
  async #readFolder(projectPath: string): Promise<{ packages: StoredArtifact[]; invalid: UnreadablePackage[] }> {
    const { packages, invalid } = await this.#packages.list(this.directory(projectPath))
    const byId = new Map<string, StoredArtifact>()
    for (const artifact of packages) {
      const { id } = artifact.facts
      // The first file with an id holds it until one comes whose name ends as `nameFile` would end
      // it. With `informe copia` listed before `informe-3f2a91c4`, the second takes the place of
      // the first. When no name fits, the first one listed stays.
      if (!byId.has(id) || artifact.fileName.endsWith(nameEnd(id))) byId.set(id, artifact)
    }
    // Compares the objects themselves, not their ids, so exactly those packages remain that lost
    // their place in the map. They are reported among the unreadable ones; the failure is built
    // only for its message and not thrown.
    const copies = packages.filter((artifact) => byId.get(artifact.facts.id) !== artifact)
    const refused = copies.map(({ fileName, facts }) => {
      const original = byId.get(facts.id)!.fileName
      const message = `"${fileName}" es una copia de "${original}"`
      return { fileName, error: failure('already_exists', message, ['copy', { name: fileName, original }]).message }
    })
    return { packages: [...byId.values()], invalid: [...invalid, ...refused] }
  }

  async #listOwned(filter: OwnerFilter): Promise<StoredArtifact[]> {
    const { packages } = await this.#readFolder(filter.projectPath)
    const sessionExists = remember(this.#needs.sessionExists)
    return packages.filter(({ facts }) => {
      const owner = describeOwner(facts)
      // Asks who owns it now. What a session has handed over to its project is not found by the
      // session's filter, though the manifest still names that session.
      if (filter.kind === 'session') return owner.kind === 'session' && owner.sessionId === filter.sessionId
      if (owner.projectId !== filter.projectId) return false
      // The project's own artifacts match in both modes. Those of its sessions match with `'all'`,
      // and with `'gone'` only if the session no longer exists.
      return owner.kind === 'project' || filter.sessions === 'all' || !sessionExists(owner.sessionId)
    })
  }

  async #layOut(
    view: ArtifactView,
    { template, styles = '', assets = [] }: Pick<NewArtifact, 'template' | 'styles' | 'assets'>,
  ): Promise<Layout & { designId: string | null }> {
    const own = new Map(assets.map(({ name, bytes }) => [name, bytes]))
    // A given template is a complete look: neither the design of the place nor the preferred
    // colour is mixed in, and the manifest names no design.
    if (template !== undefined) return { designId: null, template, styles, assets: own }
    const { designs } = this.#needs
    const effective = await designs.effectiveFor(designContextOf(view))
    const design: Layout = effective
      ? (await designs.read(effective.id)).parts
      : { ...LOOM_BASE_LAYOUT, assets: new Map() }
    // The maps are merged below with the artifact's own assets last, so without this check a
    // second `logo.png` would silently replace the one that the design's template shows.
    const taken = [...own.keys()].find((name) => design.assets.has(name))
    if (taken !== undefined) throw refusal(`El diseño ya tiene un asset "${taken}": usa otro nombre`)
    // Without a preferred one, a design keeps the colour with which it was made.
    const color = designs.preferences().color ?? undefined
    // The artifact's styles follow the design's, so they win between rules of equal weight. The
    // filter drops an empty part, which would otherwise leave a lone line break.
    return {
      designId: effective?.id ?? null,
      template: design.template,
      styles: withDesignColor([design.styles, styles].filter(Boolean).join('\n'), color),
      assets: new Map([...design.assets, ...own]),
    }
  }

  async #locate(view: ArtifactView, artifactId: string): Promise<SeenArtifact> {
    const { packages } = await this.#readFolder(view.projectPath)
    const [artifact] = this.#see(
      view,
      packages.filter(({ facts }) => facts.id === artifactId),
    )
    if (artifact) return artifact
    // An artifact that lies in the folder but has no place in this view gets the same answer as an
    // id that does not exist.
    throw failure('not_found', `No existe el artefacto ${artifactId} en esta vista`, ['noArtifact'])
  }

  async #locateFor(action: keyof ArtifactPlace['actions'], view: ArtifactView, id: string): Promise<SeenArtifact> {
    const artifact = await this.#locate(view, id)
    requireAction(artifact, action)
    return artifact
  }

  #see(view: ArtifactView, packages: readonly StoredArtifact[]): SeenArtifact[] {
    const sessionExists = remember(this.#needs.sessionExists)
    // What has no place in the view is dropped here. Lists and lookups both pass through this, so
    // they agree on what is visible.
    return packages.flatMap((stored) => {
      const place = placeArtifact(view, describeOwner(stored.facts), sessionExists)
      return place ? { ...stored, place } : []
    })
  }

  async #rewrite(
    view: ArtifactView,
    artifact: StoredArtifact,
    expectedDigest: string | undefined,
    change: (parts: ArtifactParts) => ArtifactParts | Promise<ArtifactParts>,
  ): Promise<ArtifactItem> {
    await this.#change(artifact, expectedDigest, change)
    return this.#reread(view, artifact.path)
  }

  /**
   * Compares digests three times: the caller's with the listing, the listing's with the file as it
   * is read, and the listing's again when writing. If the listing had A and somebody writes B
   * while a design is being loaded, the last comparison refuses the change. `change` must return
   * new parts, and may take its time.
   */
  async #change(
    artifact: StoredArtifact,
    expectedDigest: string | undefined,
    change: (parts: ArtifactParts) => ArtifactParts | Promise<ArtifactParts>,
  ): Promise<void> {
    requireDigest(artifact, expectedDigest)
    const { parts } = await readWhole(artifact)
    await this.#write(
      artifact.path,
      artifact.digest,
      await writeArtifactPackage(await change(parts), artifact.fileName),
    )
    this.#needs.onChange(artifact.facts.id)
  }

  async #write(path: string, expectedDigest: string | undefined, bytes: Uint8Array): Promise<void> {
    const { dataDir } = this.#needs
    await writeChecked({ dataDir, locate: () => path, label: basename(path), expectedDigest, encode: () => bytes })
  }

  /** Reads an artifact again, as the view has it after a change. */
  async #reread(view: ArtifactView, path: string): Promise<ArtifactItem> {
    const { content, ...file } = await readPackageFile(path)
    const facts = await readArtifactManifest(content, file.fileName)
    const [seen] = this.#see(view, [{ ...file, facts }])
    // A change can take the artifact out of the view that made it, for example by giving it
    // another owner. The write has succeeded by then, so the answer is an item with a place
    // outside, not a failure.
    return toItem(seen ?? { ...file, facts, place: placeOutside(describeOwner(facts)) })
  }
}

/** Fails when the file is no longer the one that was listed: it may belong to somebody else now. */
async function readWhole(artifact: StoredArtifact): Promise<{ parts: ArtifactParts; content: Buffer }> {
  const { content, digest } = await readArtifactFile(artifact)
  requireDigest(artifact, digest)
  // The raw bytes come along for `exportPdf`, which may write them back unchanged.
  return { parts: await readArtifactPackage(content, artifact.fileName), content }
}

async function readArtifactFile({ path, fileName }: StoredArtifact): Promise<PackageFile & { content: Buffer }> {
  return readPackageFile(path).catch((error: unknown) => {
    // A file that has vanished since the listing counts as an artifact that does not exist. Other
    // errors pass through as they are.
    if (!hasErrorCode(error, 'ENOENT')) throw error
    throw failure('not_found', `No existe el artefacto "${fileName}"`, ['noArtifact'], error)
  })
}

function requireDigest({ digest, facts }: StoredArtifact, expectedDigest: string | undefined): void {
  // Without an expected digest the caller does not care which version it meets, so nothing is
  // compared.
  if (expectedDigest === undefined || digest === expectedDigest) return
  const title = facts.titulo
  throw failure('conflict', `El artefacto "${title}" cambió desde la lectura`, ['artifactChanged', { title }])
}

function requireAction({ facts: { titulo: title }, place }: SeenArtifact, action: keyof ArtifactPlace['actions']) {
  if (place.actions[action]) return
  throw failure('invalid_operation', `"${title}" no admite ${action} desde esta vista`, ['notAllowed', { title }])
}

function ownedByProject({ projectId }: ArtifactView, { sessionId }: ManifestOwner): ManifestOwner {
  // The session's id stays in the manifest, so that `ownedBySession` can later give the artifact
  // back from a project view.
  if (projectId !== null) return { tipo: 'proyecto', projectId, sessionId }
  throw failure('invalid_operation', 'La sesión no está en ningún proyecto', ['noProject'])
}

function ownedBySession(view: ArtifactView, before: ManifestOwner): ManifestOwner {
  // A session view takes the artifact for itself, even if it came from another session. A project
  // view returns it to the session recorded in the manifest, and an artifact made in a project
  // view has none.
  const sessionId = view.kind === 'session' ? view.sessionId : before.sessionId
  if (sessionId !== '') return { tipo: 'sesion', sessionId, projectId: before.projectId }
  throw failure('invalid_operation', 'El artefacto no salió de ninguna sesión', ['noSession'])
}

function changeManifest(change: Partial<ArtifactManifest>) {
  // Fields are replaced whole, not merged: whoever changes a list such as `exportaciones` has to
  // pass the old entries too.
  return (parts: ArtifactParts): ArtifactParts => ({ ...parts, manifest: { ...parts.manifest, ...change } })
}

function composeArtifact({ manifest, ...parts }: ArtifactParts): string {
  return composeLayoutHtml({ ...parts, title: manifest.titulo })
}

/** The title at the beginning, for people. It stays when the title changes. */
function nameFile(title: string, id: string): string {
  // A title that leaves nothing for a slug still gets a readable beginning.
  return (toSlug(title, 48) || 'artefacto') + nameEnd(id)
}

function nameEnd(id: string): string {
  // An id that starts with `3f2a91c4-` gives `-3f2a91c4` and the extension. `#readFolder` tells an
  // original from a copy by this ending, so with another pattern existing files would no longer be
  // recognised.
  return `-${id.slice(0, 8)}${ARTIFACT_EXTENSION}`
}

function baseName({ fileName }: PackageFile): string {
  return fileName.slice(0, -ARTIFACT_EXTENSION.length)
}

/**
 * Lists where the exports should be. A manifest can name anything, so only files that are called like the package
 * count.
 */
function exportPaths(artifact: StoredArtifact): string[] {
  // For the package `informe-3f2a91c4`, the name `informe-3f2a91c4.pdf` counts, while `otro.pdf`
  // and anything with a slash do not. The package itself is left out, or it would be listed as its
  // own export. Since the names hang on the file name, a package renamed by hand loses its earlier
  // exports here.
  return [...new Set(artifact.facts.exportaciones)]
    .filter((name) => name.startsWith(`${baseName(artifact)}.`) && !/[/\\\0]/.test(name) && name !== artifact.fileName)
    .map((name) => join(dirname(artifact.path), name))
}

function listFiles(artifact: StoredArtifact): string[] {
  // Exports that somebody has already removed are skipped, so a missing PDF does not stop the rest
  // from going to the trash.
  return [...exportPaths(artifact), artifact.path].filter((path) => lstatSync(path, { throwIfNoEntry: false }))
}

function toItem({ place, ...stored }: SeenArtifact): ArtifactItem {
  return { ...describe(stored), ...place }
}

function describe(stored: StoredArtifact) {
  const { facts, fileName, bytes, modifiedAt, digest } = stored
  return {
    id: facts.id,
    title: facts.titulo,
    owner: describeOwner(facts),
    designId: facts.diseño,
    categoryId: facts.categoria,
    exports: exportPaths(stored).map((path) => basename(path)),
    createdBy: facts.creadoPor === 'agente' ? ('agent' as const) : ('user' as const),
    createdAt: facts.creado,
    fileName,
    bytes,
    modifiedAt,
    digest,
  }
}

function newestFirst<Item extends { modifiedAt: string }>(items: readonly Item[]): Item[] {
  // Compares the times as text, which is right as long as they share one sortable format such as
  // ISO. Equal times keep their order, and the given list is not changed.
  return items.toSorted((a, b) => (a.modifiedAt < b.modifiedAt ? 1 : a.modifiedAt > b.modifiedAt ? -1 : 0))
}

/**
 * Asks once per session, however many artifacts it has. A "no" is remembered as well, since `??`
 * passes over `undefined` only. Callers make a new one for each listing, so a session deleted
 * later is noticed by the next. The function arrives detached from its object, so an
 * implementation must not rely on `this`.
 */
function remember(sessionExists: (sessionId: string) => boolean): (sessionId: string) => boolean {
  const answers = new Map<string, boolean>()
  return (sessionId) => {
    const answer = answers.get(sessionId) ?? sessionExists(sessionId)
    answers.set(sessionId, answer)
    return answer
  }
}

/**
 * Used for both halves of an export, the rendering and the writing of the file. The reason goes
 * into the message and into the parameters, so the translated text can name it too.
 */
function notExported(title: string, cause: unknown): Error {
  const reason = formatError(cause)
  const message = `No se pudo exportar "${title}" a PDF: ${reason}`
  return failure('io_error', message, ['notExported', { title, reason }], cause)
}

function noFolder(): Error {
  return failure('project_path_missing', 'La vista de artefactos no tiene carpeta', ['noFolder'])
}
