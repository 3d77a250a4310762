/*
 * Builds the tool by which the agent of one session lists, reads, makes, changes and previews
 * designs. Input passes through one flat schema, and the handler of the chosen action then demands
 * the fields that it needs. Handlers work on the shared design store and artifact library, and
 * find the session's place anew on each call. Those that change or delete an existing design first
 * read it, and pass its digest on as the state that the change starts from. Answers are short
 * summaries, except that reading adds the sources and previewing gives a picture with a text.
 */
import type { AgentTool } from '@loomdesk/engine-shared'
import { isRecord } from '@loomdesk/engine-shared'
import { type DesignItem, DesignScopeKind } from '@loomdesk/ipc/areas/artifacts'
import { ARTIFACT_LIBRARY_TOOL_ACTIONS } from '@loomdesk/ipc/constants/artifacts'
import { z } from 'zod'
import { AgentAssetInput, listAssetPaths } from './agentFiles.ts'
import { type ArtifactToolNeeds, describeUnreadable, PAGE_RULES } from './artifactTool.ts'
import { BUILTIN_DESIGNS } from './builtinDesigns.ts'
import { appliesTo, designScopesForContext } from './designScopes.ts'
import { HTML_CAPTURE_LIMITS } from './htmlRenderer.ts'
import { createActionsTool, requireField } from './toolActions.ts'

/**
 * The path that savePreview answers is repeated in the text of a preview, so it has to be one that
 * the agent can open with its own file tool.
 */
interface DesignToolNeeds extends ArtifactToolNeeds {
  /** Keeps the picture of a design where the session's agent can read it. Answers the path. */
  savePreview(sessionId: string, designId: string, png: Uint8Array): string
}

/** The size of a preview: as wide as a document, in the proportion of A4. */
const PREVIEW_SIZE = { width: 900, height: 1273 }

/**
 * An unknown key is refused here, so a misspelt option is reported and not dropped. An empty
 * search text is refused too, since it would match at every position. Whether the text occurs
 * exactly once depends on the stored design, so the schema cannot check that.
 */
const Replacement = z.strictObject({
  find: z.string().min(1).describe('Exact text to find (literal, not a regex).'),
  replace: z.string().describe('Text that replaces it.'),
  all: z.boolean().optional().describe('Replace every occurrence; otherwise find must appear exactly once.'),
})

/**
 * The same bounds that captureHtml enforces, so a size that is out of range is refused with the
 * input, before a page is composed.
 */
const { minWidth, maxWidth, minHeight, maxHeight } = HTML_CAPTURE_LIMITS

/**
 * One object serves all actions, so everything but the action is optional here. What an action
 * cannot do without is asked for by requireField in its handler, and the descriptions tell the
 * model which fields belong to which action. A new required field therefore needs a change in both
 * places.
 */
const DesignInput = z.object({
  action: z.enum(ARTIFACT_LIBRARY_TOOL_ACTIONS.artifact_designs),
  all: z.boolean().optional().describe('list: also the designs of other places.'),
  designId: z.string().optional(),
  name: z.string().optional().describe('create, update, save_from_document, copy'),
  scope: DesignScopeKind.optional().describe('create, save_from_document, set_scope: where it can be the default.'),
  template: z
    .string()
    .optional()
    .describe('create, update: an HTML layout with the slot "{{contenido}}" and, if wanted, "{{titulo}}".'),
  styles: z.string().optional().describe('create, update: CSS.'),
  templateEdits: z.array(Replacement).optional().describe('update: in place of a whole template.'),
  stylesEdits: z.array(Replacement).optional().describe('update: in place of whole styles.'),
  assets: z.array(AgentAssetInput).optional().describe('create, update'),
  removeAssets: z.array(z.string()).optional().describe('update'),
  isDefault: z.boolean().optional().describe('create, set_default'),
  artifactId: z.string().optional().describe('save_from_document; preview: shows the design with this artifact.'),
  width: z.number().min(minWidth).max(maxWidth).optional().describe('preview: in pixels.'),
  height: z.number().min(minHeight).max(maxHeight).optional().describe('preview: in pixels.'),
})
/**
 * Shares its name with the schema: the type is what the schema gives after parsing, and handlers
 * are typed by it.
 */
type DesignInput = z.output<typeof DesignInput>

/** The tool with which an agent makes the looks of artifacts, and sees them. */
export function createDesignTool(
  { approvals, files, savePreview, services }: DesignToolNeeds,
  sessionId: string,
): AgentTool {
  const { designs, library } = services
  // A function and not a value, because the folder or project of the session may change while the
  // tool lives. Each action that needs the place looks it up again.
  const view = () => services.view({ sessionId })
  const context = () => services.designContext({ sessionId })

  return createActionsTool<DesignInput>(
    {
      name: 'artifact_designs',
      description: `The looks of artifacts: HTML layouts with CSS, pictures and fonts. A new artifact gets the design that is the default nearest to it: of the session, its project, its folder, or "global".
- list, read (designId), preview (designId; artifactId, width, height): preview answers a screenshot.
- create (name, scope, template). ${PAGE_RULES}
- update (designId and what changes), copy (designId, name; also of the built-in ${BUILTIN_DESIGNS.map(({ id }) => id).join(', ')}), save_from_document (artifactId, name, scope).
- set_scope (designId, scope), set_default (designId, isDefault), delete (designId): the user confirms a deletion.`,
      inputSchema: DesignInput,
      reading: ['list', 'read', 'preview'],
      // The input is not assumed to have its shape yet, hence the check for a record. Anything
      // else counts as having no assets, and so names no files.
      targets: (input) => files.findTargets(sessionId, listAssetPaths(isRecord(input) ? input.assets : undefined)),
      actions: {
        // Without "all", designs whose scope does not reach this session are left out. With it
        // they are listed too, and appliesHere tells the two sorts apart.
        async list({ all = false }) {
          const place = await context()
          const effective = await designs.effectiveFor(place)
          const { items, invalid } = await designs.list()
          // The order of the spreads matters with "all": design.scope brings its own fields, such
          // as the place it belongs to, and the scope key after it sets the plain kind. Passing
          // null and not undefined when no design is in effect keeps isEffective in the answer, as
          // false.
          const describe = (design: DesignItem) => ({
            ...summarize(design, effective?.id ?? null),
            ...(all && { ...design.scope, scope: design.scope.kind, appliesHere: appliesTo(design.scope, place) }),
          })
          return {
            effectiveDesignId: effective?.id ?? null,
            effectiveDesignName: effective?.name ?? null,
            scopesAvailableHere: designScopesForContext(place),
            designs: items.filter(({ scope }) => all || appliesTo(scope, place)).map(describe),
            ...describeUnreadable(invalid),
          }
        },
        // No effective design is looked up here, so the summary has no isEffective field. That
        // differs from saying that the design is not in effect.
        async read(input) {
          const { item, parts } = await designs.read(requireField(input, 'designId'))
          return { ...summarize(item), template: parts.template, styles: parts.styles }
        },
        // The required fields are checked before any asset is read, so an incomplete call fails
        // without touching files. Missing styles become an empty string, while a missing isDefault
        // is passed on as undefined for the store to settle.
        async create(input, call) {
          const name = requireField(input, 'name')
          const scope = requireField(input, 'scope')
          // The agent names just a kind of scope, such as a project. The context of the session
          // says which one is meant.
          const place = await context()
          const template = requireField(input, 'template')
          const { styles = '', isDefault } = input
          const assets = await files.readAssets(input.assets ?? [], call.context)
          const created = await designs.create({ name, scope, context: place, template, styles, assets, isDefault })
          return { created: summarize(created) }
        },
        // The design is read before the assets, and its digest goes along with the change. Reading
        // assets takes time, and a digest fetched afterwards would hide what somebody else changed
        // in the meantime.
        async update(input, call) {
          const designId = requireField(input, 'designId')
          const { item } = await designs.read(designId)
          const assets = await files.readAssets(input.assets ?? [], call.context)
          // The order of the spread matters: input.assets holds what the agent wrote, and the
          // files that were read have to replace it. With no assets named, an empty list is
          // passed.
          return { updated: summarize(await designs.update(designId, { ...input, assets }, item.digest)) }
        },
        // Takes the view and not the design context, since the artifact has to be found among
        // those that this session sees.
        async save_from_document(input) {
          const name = requireField(input, 'name')
          const scope = requireField(input, 'scope')
          const artifactId = requireField(input, 'artifactId')
          return { saved: summarize(await library.saveFromArtifact(await view(), artifactId, name, scope)) }
        },
        // As in create, the context turns the bare kind into a particular place. The digest ties
        // the change to the state that was just read.
        async set_scope(input) {
          const designId = requireField(input, 'designId')
          const scope = requireField(input, 'scope')
          const { item } = await designs.read(designId)
          const options = { context: await context(), expectedDigest: item.digest }
          const design = await designs.setScope(designId, scope, options)
          return { scope: design.scope.kind, design: summarize(design) }
        },
        // The effective design is looked up after the change and may be another one, because the
        // nearest default wins. If a global design is made the default while the project has its
        // own default, the answer shows isDefault true for the first and the id of the second as
        // effective.
        async set_default(input) {
          const designId = requireField(input, 'designId')
          const { item } = await designs.read(designId)
          const design = await designs.setDefault(designId, requireField(input, 'isDefault'), item.digest)
          const effective = await designs.effectiveFor(await context())
          return { design: summarize(design), effectiveDesignId: effective?.id ?? null }
        },
        // The original is not changed, so no digest is needed. The summary describes the new
        // design, whose id later actions have to use.
        async copy(input) {
          const designId = requireField(input, 'designId')
          return { copied: summarize(await designs.copy(designId, requireField(input, 'name'))) }
        },
        // Reads first, so that the person is asked about a name and a scope and not about a bare
        // id. The result of confirm is not looked at, so a refusal has to arrive as a rejection,
        // which ends the handler before the deletion. The digest from before the question goes
        // along, since the design may change while the person thinks.
        async delete(input, { confirm }) {
          const designId = requireField(input, 'designId')
          const { name, scope, digest } = (await designs.read(designId)).item
          await confirm({ action: 'delete', name, scope: scope.kind }, 'Design deletion denied')
          await designs.delete(designId, digest)
          return { trashed: name }
        },
        // The check comes first, so that no page is rendered for a model that could not look at
        // it. Missing metadata counts as no support, because the value has to be exactly true.
        async preview(input, call) {
          if (call.context.metadata?.modelSupportsImages !== true) {
            throw new Error(
              'artifact_designs preview returns a screenshot, and the current model does not accept images. Read the design with action "read" instead.',
            )
          }
          const designId = requireField(input, 'designId')
          const { artifactId } = input
          // Undefined asks for the design with sample content. With an artifact, the session's
          // view goes along so that the artifact can be found.
          const shown = artifactId === undefined ? undefined : { view: await view(), artifactId }
          const { design, html } = await library.previewDesign(designId, shown)
          // Each side has its own default: a call with just width 1200 gives a picture of 1200 by
          // 1273.
          const { width = PREVIEW_SIZE.width, height = PREVIEW_SIZE.height } = input
          const png = await services.captureHtml(html, { width, height })
          const path = savePreview(sessionId, designId, png)
          const { name } = design
          const target = { kind: 'design', scope: { sessionId }, designId, name } as const
          // Comes after capturing and saving, so a preview that fails opens nothing in the panel.
          // The artifactId key is left out when there is none, rather than being set to undefined.
          services.openInPanel(sessionId, { ...target, ...(artifactId !== undefined && { artifactId }) })
          const origin = artifactId === undefined ? 'sample content' : `with artifact ${artifactId}`
          // The picture goes to the model directly, and the text gives the path of the same PNG
          // for an agent that has to open it itself.
          return [
            { type: 'image', data: Buffer.from(png).toString('base64'), mediaType: 'image/png' },
            {
              type: 'text',
              text: `Preview of design "${name}" (${origin}) opened in the Deliverables panel. Screenshot ${width}x${height} saved at ${path}. Open that PNG with your file-reading tool to see it.`,
            },
          ]
        },
      },
    },
    approvals,
  )
}

/**
 * The second argument has three states. Undefined adds no isEffective field, since spreading false
 * adds nothing. Null means that no design is in effect and gives false. An id gives true for the
 * one design that has it.
 */
function summarize({ id, name, scope, isDefault, assets, updatedAt }: DesignItem, effectiveId?: string | null) {
  const isEffective = effectiveId !== undefined && { isEffective: id === effectiveId }
  return { designId: id, name, scope: scope.kind, isDefault, ...isEffective, assets, updatedAt }
}
