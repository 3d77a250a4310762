import { z } from 'zod'
import { channel, LOCAL, ofSession, type ChannelArea } from '../contract.ts'
import { setting, type SettingValues } from '../setting.ts'
import type { DocumentBytes, DocumentLibrary, DocumentReading } from './documents.ts'

const id = z.string().min(1)

/**
 * From where artifacts are seen: a session sees its own and those of its project, a project its own and those that deleted
 * sessions have left. Where both are given, the project counts.
 */
const ScopeInput = z.strictObject({ sessionId: id.optional(), projectId: id.optional() })
export type ArtifactScope = z.infer<typeof ScopeInput>

const ArtifactInput = ScopeInput.extend({ artifactId: id })

/** What the package was when it was read. A change of a newer one fails as a conflict. */
const expectedDigest = z.string()

/** "#" and six hexadecimal digits. */
export const DesignColor = z.string().regex(/^#[\da-f]{6}$/, 'A colour is "#" and six hexadecimal digits, lower case')

export const DesignScopeKind = z.enum(['global', 'folder', 'project', 'session'])
/** Where a design can be the default. Everybody can use it everywhere. */
export type DesignScopeKind = z.infer<typeof DesignScopeKind>

/** Without a design the layout stays, without a colour the design's own. Null takes a chosen colour away. */
const Appearance = z.strictObject({ designId: id.optional(), color: DesignColor.nullable().optional() })
export type ArtifactAppearance = z.infer<typeof Appearance>

export type ArtifactOwner =
  | { kind: 'session'; sessionId: string; projectId: string | null }
  /** `sessionId` is the session from which it came, which may be gone. It is empty when there was none. */
  | { kind: 'project'; projectId: string; sessionId: string }

interface ArtifactFacts {
  id: string
  title: string
  owner: ArtifactOwner
  /** The design that it has taken its look from. It keeps a copy, so the design may be gone. */
  designId: string | null
  categoryId: string | null
  /** The names of the files to which it was exported. */
  exports: string[]
  createdBy: 'agent' | 'user'
  /** ISO 8601, like `modifiedAt`. */
  createdAt: string
  fileName: string
  bytes: number
  modifiedAt: string
  digest: string
}

export interface ArtifactItem extends ArtifactFacts {
  /** The group in which the view shows it. */
  section: 'session' | 'project' | 'unowned'
  /** What the view may do with it. Whoever may edit it may export it, too. */
  actions: {
    edit: boolean
    delete: boolean
    moveToProject: boolean
    returnToSession: boolean
    categorize: boolean
  }
}

/** Any artifact of a folder, whoever has it. */
export interface FolderArtifact extends ArtifactFacts {
  /** The view from which it opens. Null when there is none. */
  openAs: { sessionId: string } | { projectId: string } | null
}

/** A file that is there and cannot be read. */
export interface UnreadablePackage {
  fileName: string
  /** With its translation, like the message of an error. */
  error: string
}

/** The categories of a folder belong to all who have artifacts there. */
export interface ArtifactCategory {
  id: string
  name: string
  /** From 0. */
  order: number
}

export interface ArtifactListing {
  /** The one that was changed last comes first. */
  items: ArtifactItem[]
  invalid: UnreadablePackage[]
  categories: ArtifactCategory[]
  /** Why there are none. */
  categoriesError?: string
}

export interface FolderArtifactListing {
  items: FolderArtifact[]
  invalid: UnreadablePackage[]
}

export interface ComposedArtifact {
  artifact: ArtifactItem
  /** A whole page that loads nothing. */
  html: string
  /** The accent colour, where the styles have one. */
  color?: string
}

export interface DesignItem {
  id: string
  name: string
  scope: { kind: DesignScopeKind; folderPath?: string; projectId?: string; sessionId?: string }
  isDefault: boolean
  /** Where it can go from the settings, where nobody names a session. */
  availableScopes: DesignScopeKind[]
  assets: string[]
  /** ISO 8601, like `updatedAt`. */
  createdAt: string
  updatedAt: string
  fileName: string
  bytes: number
  digest: string
}

export interface DesignListing {
  designs: DesignItem[]
  /** What a new artifact of the session or the project gets. Null when it gets the plain layout, or nobody is named. */
  effectiveId: string | null
  contextScopes: DesignScopeKind[]
  /** The accent colour that the person prefers for new artifacts. */
  color: string | null
  invalid: UnreadablePackage[]
}

/** The category of each document that has one, by its library and its path. Those of artifacts lie in their files. */
export const documentCategories = setting('artifacts.documentCategories', {
  schema: z.record(z.string(), z.record(z.string(), z.string()).catch({})),
  default: {},
})

const reading = { permission: LOCAL, remote: scopesFor('read') }
const writing = { permission: LOCAL, remote: scopesFor('write') }
const inWindow = { permission: LOCAL, remote: 'local-only' } as const

function scopesFor(verb: 'read' | 'write') {
  return ({ sessionId, projectId }: ArtifactScope) => {
    if (sessionId !== undefined && projectId === undefined) return ofSession(verb)({ sessionId })
    return [verb === 'read' ? ('files:read' as const) : ('*' as const)]
  }
}

const ExportInput = ArtifactInput.extend({ fileName: z.string().min(1) })
const DesignInput = z.strictObject({ designId: id, expectedDigest })

export const artifactChannels = {
  'artifacts:list': channel(reading, ScopeInput).answers<ArtifactListing>(),
  'artifacts:listFolder': channel(reading, ScopeInput).answers<FolderArtifactListing>(),
  /** Shows it, also in a look that it does not have yet. Nothing is changed. */
  'artifacts:compose': channel(
    reading,
    ArtifactInput.extend({ appearance: Appearance.optional() }),
  ).answers<ComposedArtifact>(),
  'artifacts:update': channel(
    writing,
    ArtifactInput.extend({
      expectedDigest,
      title: z.string().trim().min(1).optional(),
      content: z.string().optional(),
    }),
  ).answers<ArtifactItem>(),
  'artifacts:setOwner': channel(
    writing,
    ArtifactInput.extend({ expectedDigest, owner: z.enum(['project', 'session']) }),
  ).answers<ArtifactItem>(),
  /** Also gives it to the project, if the view has one. */
  'artifacts:setCategory': channel(
    writing,
    ArtifactInput.extend({ expectedDigest, categoryId: id.nullable() }),
  ).answers<ArtifactItem>(),
  'artifacts:applyDesign': channel(
    writing,
    ArtifactInput.extend({ expectedDigest, ...Appearance.shape }),
  ).answers<ArtifactItem>(),
  /** Makes a design of its look. */
  'artifacts:saveFormat': channel(
    writing,
    ArtifactInput.extend({ name: z.string().trim().min(1), scope: DesignScopeKind }),
  ).answers<DesignItem>(),
  'artifacts:exportPdf': channel(writing, ArtifactInput.extend({ expectedDigest })).answers<{
    artifact: ArtifactItem
    fileName: string
  }>(),
  /** Moves it to the system's trash, with its exports. */
  'artifacts:delete': channel(writing, ArtifactInput.extend({ expectedDigest })).answers<void>(),
  /** How many would go with these sessions and projects. */
  'artifacts:countOwned': channel(
    { permission: LOCAL, remote: 'files:read' },
    z.strictObject({ sessionIds: z.array(id), projectIds: z.array(id) }),
  ).answers<{ count: number }>(),
  'artifacts:readExport': channel(reading, ExportInput).answers<DocumentReading>(),
  'artifacts:readExportBinary': channel(reading, ExportInput).answers<DocumentBytes>(),
  /** Shows it in the system's file manager. */
  'artifacts:revealExport': channel(inWindow, ExportInput).answers<void>(),

  /** The channels of categories answer all that the folder then has. */
  'categories:create': channel(writing, ScopeInput.extend({ name: z.string().trim().min(1) })).answers<
    ArtifactCategory[]
  >(),
  'categories:rename': channel(writing, ScopeInput.extend({ categoryId: id, name: z.string().trim().min(1) })).answers<
    ArtifactCategory[]
  >(),
  /** Sorts the categories. Those that are not named come last. */
  'categories:reorder': channel(writing, ScopeInput.extend({ categoryIds: z.array(id) })).answers<ArtifactCategory[]>(),
  /** Its artifacts stay, without a category. */
  'categories:delete': channel(writing, ScopeInput.extend({ categoryId: id })).answers<{
    categories: ArtifactCategory[]
    uncategorized: number
  }>(),

  'designs:list': channel(reading, ScopeInput).answers<DesignListing>(),
  /** What new artifacts look like unless a design is made for their place. */
  'designs:preference': channel(
    { permission: LOCAL, remote: '*' },
    z.strictObject({ designId: id.nullable().optional(), color: DesignColor.nullable().optional() }),
  ).answers<void>(),
  /** Without a design, the copy is one of the built-in layout. */
  'designs:copy': channel(
    { permission: LOCAL, remote: '*' },
    z.strictObject({
      designId: id.optional(),
      name: z.string().trim().min(1),
      color: DesignColor.nullable().optional(),
    }),
  ).answers<DesignItem>(),
  /** Shows it with an artifact that the session sees, or with sample text. */
  'designs:compose': channel(
    { permission: LOCAL, remote: ofSession('read') },
    z.strictObject({ sessionId: id, designId: id, artifactId: id.optional() }),
  ).answers<{ design: DesignItem; html: string }>(),
  'designs:setScope': channel(
    { permission: LOCAL, remote: '*' },
    DesignInput.extend({ scope: DesignScopeKind }),
  ).answers<DesignItem>(),
  /** No two designs are the default of one place: the one before loses its mark. */
  'designs:setDefault': channel(
    { permission: LOCAL, remote: '*' },
    DesignInput.extend({ isDefault: z.boolean() }),
  ).answers<DesignItem>(),
  /** Moves it to the system's trash. What has taken its look from it keeps that. */
  'designs:delete': channel({ permission: LOCAL, remote: '*' }, DesignInput).answers<void>(),
} satisfies ChannelArea<'artifacts' | 'categories' | 'designs'>

export interface ArtifactsChange {
  /** Absent when it was the categories, or several artifacts. */
  artifactId?: string
}

export interface DesignsChange {
  /** Absent when it was what the person prefers. */
  designId?: string
}

/** What an agent shows beside its conversation. */
export type PanelTarget = { name: string } & (
  | { kind: 'artifact'; scope: ArtifactScope; artifactId: string }
  | { kind: 'artifactExport'; scope: ArtifactScope; artifactId: string; fileName: string }
  | { kind: 'design'; scope: { sessionId: string }; designId: string; artifactId?: string }
  | { kind: 'document'; scope: DocumentLibrary; path: string }
  /** A file outside of all documents, by the id that the session has for it. */
  | { kind: 'external'; fileId: string; mime: string }
)

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof artifactChannels> {}
  interface SessionEventPayloads {
    'artifacts-open-in-panel': { target: PanelTarget }
  }
  interface EventPayloads {
    'artifacts-changed': ArtifactsChange
    'designs-changed': DesignsChange
  }
  interface Settings extends SettingValues<typeof documentCategories> {}
}
