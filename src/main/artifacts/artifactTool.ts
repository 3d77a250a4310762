/*
 * Lets an agent work with the artifact library through one tool, whose action field picks one of
 * the handlers below. A handler checks the fields its action needs, takes a view of the library
 * for the session, calls the library with it and answers with a flat summary. What the person
 * should see goes to the panel of the same session through show. Opening a path takes longer: the
 * file is resolved first, then shown as an artifact, an export, a document or an external file.
 * Nothing is remembered here between calls.
 */
import { basename, dirname } from 'node:path'
import { resolveRealPath } from '@loomdesk/engine-core/access'
import { isApproved } from '@loomdesk/engine-core/files'
import { type AgentTool, type AgentToolContext, isRecord } from '@loomdesk/engine-shared'
import { withoutMark } from '@loomdesk/ipc'
import type { ArtifactItem, PanelTarget, UnreadablePackage } from '@loomdesk/ipc/areas/artifacts'
import { ARTIFACT_LIBRARY_TOOL_ACTIONS } from '@loomdesk/ipc/constants/artifacts'
import { z } from 'zod'
import type { ApprovalGate } from '../approvals/index.ts'
import { MAX_PANEL_FILE_BYTES } from '../documents/index.ts'
import { AgentAssetInput, type AgentFiles, listAssetPaths } from './agentFiles.ts'
import type { ArtifactView } from './artifactViews.ts'
import type { ArtifactServices } from './openArtifacts.ts'
import { createActionsTool, requireField } from './toolActions.ts'

export interface ArtifactToolNeeds {
  approvals: Pick<ApprovalGate, 'approve'>
  files: AgentFiles
  services: ArtifactServices
}

/** What makes a page work here, for those who write one. */
export const PAGE_RULES =
  'One static page: nothing loads from the web and no script runs, so draw charts as SVG and embed pictures and fonts as assets.'

/**
 * One flat object serves every action, so only action is mandatory here and the handlers check
 * what theirs requires. A field meant for another action passes the schema; it is then ignored or,
 * like assets in an update, refused by the handler.
 */
const ArtifactInput = z.object({
  action: z.enum(ARTIFACT_LIBRARY_TOOL_ACTIONS.artifacts),
  path: z.string().optional().describe('open: any file, absolute or relative to the working directory.'),
  artifactId: z.string().optional(),
  exportFileName: z.string().optional().describe('open: one of the exports of the artifact, in place of itself.'),
  title: z.string().optional().describe('create, update; list: only those with these words in the title.'),
  content: z
    .string()
    .optional()
    .describe('create, update: the HTML of the text, without <html> and <body>. The title stands above it already.'),
  template: z
    .string()
    .optional()
    .describe(
      'create: an HTML layout of its own with the slot "{{contenido}}" and, if wanted, "{{titulo}}". Leave it out for the design of this conversation.',
    ),
  styles: z.string().optional().describe('create: CSS.'),
  assets: z.array(AgentAssetInput).optional().describe('create'),
  folder: z.boolean().optional().describe('list: all artifacts of the folder, also those of other conversations.'),
  owner: z.enum(['project', 'session']).optional().describe('set_owner'),
  categoryId: z
    .string()
    .nullable()
    .optional()
    .describe('set_category: null takes the category away; list: only those of this category, or of none.'),
  designId: z.string().optional().describe('apply_design: see artifact_designs.'),
})
type ArtifactInput = z.output<typeof ArtifactInput>

/** The tool with which an agent does in the library of artifacts whatever the person can do there. */
export function createArtifactTool({ approvals, files, services }: ArtifactToolNeeds, sessionId: string): AgentTool {
  const { externalFiles, library } = services
  const scope = { sessionId }
  // Asked for anew in each call, so no view outlives the call it was made for. A handler that
  // reads and then writes with it keeps one view in seen for both steps.
  const view = () => services.view(scope)
  const show = (target: PanelTarget) => services.openInPanel(sessionId, target)

  function openArtifact({ id, title }: ArtifactItem): string {
    show({ kind: 'artifact', scope, artifactId: id, name: title })
    return `Opened artifact "${title}" in the Deliverables panel.`
  }

  function openExport({ id, title, exports }: ArtifactItem, fileName: string): string {
    if (!exports.includes(fileName)) {
      // An empty list joins to an empty string, which is falsy, so the message then ends with "its
      // exports are: none."
      const listed = exports.join(', ') || 'none'
      throw new Error(`"${fileName}" is not an export of "${title}"; its exports are: ${listed}.`)
    }
    show({ kind: 'artifactExport', scope, artifactId: id, fileName, name: fileName })
    return `Opened "${fileName}" (export of "${title}") in the Deliverables panel.`
  }

  // Decides by the real path, so a relative path or a link is treated like the file it leads to. A
  // file in an artifacts folder must prove to be an artifact or an export that this session can
  // see; otherwise it is an error and does not fall through to the plain file view below.
  async function openFile(path: string, context: AgentToolContext): Promise<string> {
    const { realPath } = await files.resolve(path, MAX_PANEL_FILE_BYTES, context)
    const name = basename(realPath)
    const store = services.protectedStoreOf(realPath)
    if (store?.kind === 'artifacts') {
      const seen = await view()
      // An agent that works in a copy finds the packages that git has, and means the artifacts of its session.
      const own = [seen.projectPath, files.findFolder(context.sessionId)].map((folder) => library.directory(folder))
      // Either folder will do, the project's or the session's own; they differ when the session
      // works in a copy. The paths are compared as text, so the library's folders are resolved
      // too: a link on the way would make equal folders look different.
      if (!own.some((folder) => resolveRealPath(folder) === store.directory)) {
        throw new Error(
          `"${realPath}" is in the artifacts folder of another working folder (${store.projectPath}); open it from a session of that folder.`,
        )
      }
      // Packages and exports lie directly in the store. A file deeper down gives false without the
      // library being read, and ends in the same error as a name that no visible artifact has.
      const artifact = dirname(realPath) === store.directory && (await findByFile(seen, name))
      if (!artifact) {
        throw new Error(
          `"${name}" is in the artifacts folder but is not an artifact this session can see (it belongs to another session, or it is not a valid artifact). Use action "list".`,
        )
      }
      // The name matched either the package or one of its exports, so if it is not the package,
      // the check in openExport is sure to pass.
      return artifact.fileName === name ? openArtifact(artifact) : openExport(artifact, name)
    }
    const document = await services.findDocument(sessionId, realPath)
    if (document !== undefined) show({ kind: 'document', scope, path: document, name })
    else {
      // A file that is no document is registered under an id, and the panel gets that id and the
      // type instead of the path. Whether the path was approved is worked out from this call's
      // context and handed over with it.
      const { fileId, mime } = externalFiles.register(
        sessionId,
        realPath,
        isApproved(realPath, context.approvalGranted),
      )
      show({ kind: 'external', fileId, name, mime })
    }
    return `Opened "${name}" in the Deliverables panel.`
  }

  // Searches what the session sees by bare file name. A package keeps its name when git puts it
  // into a copy, so the file in the copy leads to the session's artifact of the same name.
  async function findByFile(seen: ArtifactView, name: string): Promise<ArtifactItem | undefined> {
    const { items } = await library.list(seen)
    return items.find(({ fileName, exports }) => fileName === name || exports.includes(name))
  }

  return createActionsTool<ArtifactInput>(
    {
      name: 'artifacts',
      description: `Finished documents for the user, such as reports, which appear beside the conversation and leave as PDF. Prefer them to HTML files in the folder.
- create (title, content): write one. ${PAGE_RULES}
- open (path, or artifactId with or without exportFileName): show any file, an artifact or an export of it.
- list, read (artifactId), update (artifactId, title or content).
- set_owner (artifactId, owner "project"): give it to the project. set_category (artifactId, categoryId): file it, which also gives it to the project. You can read what the project has, but not change it until the user gives it back to this conversation.
- apply_design (artifactId, designId), export_pdf (artifactId), delete (artifactId): the user confirms a deletion.`,
      inputSchema: ArtifactInput,
      reading: ['open', 'list', 'read'],
      nullable: ['categoryId'],
      // Names the files a call would touch, so that its approval can be decided before it runs.
      // The input is not taken to have passed the schema, hence the tests of its type. Actions
      // other than create and open take no path and report an empty list.
      targets(input) {
        if (!isRecord(input)) return 'unknown'
        const { action, path, artifactId, assets } = input
        if (action === 'create') return files.findTargets(sessionId, listAssetPaths(assets))
        if (action !== 'open') return []
        if (typeof path === 'string' && path !== '') return files.findTargets(sessionId, [path])
        // With an artifact id there is no path to judge; with neither, the call does not say what
        // it would open. If both are given, the path is reported above and the handler then
        // refuses the call.
        return artifactId ? [] : 'unknown'
      },
      actions: {
        async open({ path, artifactId, exportFileName }, { context }) {
          // These checks treat an empty string as left out, as targets does for path: a path of ""
          // with an artifact id opens the artifact.
          if (path && artifactId) throw new Error('action "open" takes path or artifactId, not both.')
          if (exportFileName && !artifactId) {
            throw new Error('action "open" with exportFileName requires artifactId.')
          }
          if (artifactId) {
            const { item } = await library.read(await view(), artifactId)
            return exportFileName ? openExport(item, exportFileName) : openArtifact(item)
          }
          if (!path) throw new Error('action "open" requires path or artifactId.')
          return openFile(path, context)
        },
        async create(input, { context }) {
          const title = requireField(input, 'title')
          const content = requireField(input, 'content')
          const { template, styles } = input
          const seen = await view()
          // Read before the library writes, so an asset that is refused leaves no package behind.
          const assets = await files.readAssets(input.assets ?? [], context)
          const created = await library.create(seen, { title, content, template, styles, assets, createdBy: 'agent' })
          openArtifact(created)
          return { created: summarize(created), openedInPanel: true }
        },
        async list({ folder = false, title, categoryId }) {
          const seen = await view()
          // Needed even when the whole folder is asked for: the categories come from here, and the
          // items tell which artifacts of the folder are visible to the session.
          const { items, invalid, categories, categoriesError } = await library.list(seen)
          // An undefined filter matches everything, while a categoryId of null picks the artifacts
          // without a category. The title is matched in part and without regard to case, so
          // "SALES" finds "Sales 2".
          const isWanted = (artifact: Pick<ArtifactItem, 'categoryId' | 'title'>) =>
            (title === undefined || artifact.title.toLowerCase().includes(title.toLowerCase())) &&
            (categoryId === undefined || artifact.categoryId === categoryId)
          const groups = {
            categories: categories.map(({ id, name }) => ({ categoryId: id, name })),
            ...(categoriesError !== undefined && { categoriesError: withoutMark(categoriesError) }),
          }
          if (!folder) {
            return { artifacts: items.filter(isWanted).map(summarize), ...groups, ...describeUnreadable(invalid) }
          }
          const all = await library.listFolder(seen)
          // Built from the unfiltered items, so visibleHere does not depend on the words searched
          // for.
          const visible = new Set(items.map(({ id }) => id))
          const folderArtifacts = all.items.filter(isWanted).map((artifact) => ({
            artifactId: artifact.id,
            title: artifact.title,
            owner: artifact.owner,
            categoryId: artifact.categoryId,
            exports: artifact.exports,
            modifiedAt: artifact.modifiedAt,
            visibleHere: visible.has(artifact.id),
          }))
          return { folderArtifacts, ...groups, ...describeUnreadable(all.invalid) }
        },
        async read(input) {
          const { item, parts } = await library.read(await view(), requireField(input, 'artifactId'))
          const { content, template, styles, assets } = parts
          // The assets are listed by name alone, which keeps their bytes out of the answer.
          return { ...summarize(item), content, template, styles, assets: [...assets.keys()] }
        },
        async update(input) {
          const artifactId = requireField(input, 'artifactId')
          const { title, content } = input
          if (title === undefined && content === undefined) {
            throw new Error('action "update" requires title or content.')
          }
          // The text would show nothing in their places.
          if (input.assets?.length) {
            throw new Error(
              'action "update" takes no assets: write new pictures into the content, as data: URIs or SVG.',
            )
          }
          return { updated: summarize(await library.update(await view(), artifactId, { title, content })) }
        },
        async set_owner(input) {
          const artifactId = requireField(input, 'artifactId')
          const owner = requireField(input, 'owner')
          const artifact = await library.setOwner(await view(), artifactId, owner)
          return { owner: artifact.owner, artifact: summarize(artifact) }
        },
        async set_category(input) {
          const artifactId = requireField(input, 'artifactId')
          // Null is a value of its own here, meaning no category, which is why the field is listed
          // under nullable above.
          const categoryId = requireField(input, 'categoryId')
          const seen = await view()
          const { item: before } = await library.read(seen, artifactId)
          const options = { expectedDigest: before.digest }
          const artifact = await library.setCategory(seen, artifactId, categoryId, options)
          // True only if this very call changed the owner. For an artifact that the project
          // already has, it is false whatever the category.
          const movedToProject = before.owner.kind === 'session' && artifact.owner.kind === 'project'
          return { categoryId: artifact.categoryId, movedToProject, artifact: summarize(artifact) }
        },
        async apply_design(input) {
          const artifactId = requireField(input, 'artifactId')
          const designId = requireField(input, 'designId')
          const artifact = await library.applyDesign(await view(), artifactId, designId)
          return { applied: designId, artifact: summarize(artifact) }
        },
        async export_pdf(input) {
          const artifactId = requireField(input, 'artifactId')
          const { artifact, fileName } = await library.exportPdf(await view(), artifactId)
          // The library has just returned this name, so it is shown without the look-up that
          // openExport makes.
          show({ kind: 'artifactExport', scope, artifactId, fileName, name: fileName })
          return { exported: fileName, openedInPanel: true, artifact: summarize(artifact) }
        },
        async delete(input, { confirm }) {
          const artifactId = requireField(input, 'artifactId')
          const seen = await view()
          // The order matters: rights and digest come from this reading, then the person is asked,
          // then the same digest goes with the deletion. If the artifact changes while the
          // question is open, the digest no longer fits and the deletion fails.
          const { item } = await library.read(seen, artifactId)
          const { title, exports, digest } = item
          // Checked before the question, so that the person is not asked about a deletion that
          // would be refused.
          if (!item.actions.delete) {
            throw new Error(`"${title}" is not this session's artifact; it cannot be deleted from here.`)
          }
          await confirm({ action: 'delete', title, exports }, 'Artifact deletion denied')
          await library.delete(seen, artifactId, digest)
          return { trashed: title, exports }
        },
      },
    },
    approvals,
  )
}

/**
 * Turns the nested actions into flags, from which the agent can tell beforehand what it may do
 * with the artifact. File name and digest are left out: the tool takes artifacts by id, and the
 * handlers read the digest themselves where they need it.
 */
function summarize(artifact: ArtifactItem) {
  const { actions } = artifact
  return {
    artifactId: artifact.id,
    title: artifact.title,
    designId: artifact.designId,
    categoryId: artifact.categoryId,
    section: artifact.section,
    owner: artifact.owner,
    canEdit: actions.edit,
    canDelete: actions.delete,
    canMoveToProject: actions.moveToProject,
    canReturnToSession: actions.returnToSession,
    canCategorize: actions.categorize,
    exports: artifact.exports,
    modifiedAt: artifact.modifiedAt,
  }
}

/**
 * Made to be spread into an answer: without unreadable packages the result is false, and spreading
 * false adds no field, so unreadable appears only when it has entries.
 */
export function describeUnreadable(invalid: readonly UnreadablePackage[]) {
  const unreadable = invalid.map(({ fileName, error }) => ({ fileName, error: withoutMark(error) }))
  return unreadable.length > 0 && { unreadable }
}
