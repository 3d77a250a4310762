/*
 * Supplies the gallery with examples of the artifact list, an artifact panel, a design preview and
 * the designs card, along with canned answers for the requests they make. The session id or
 * artifact id given to an example selects its answer, and so the state it shows. The examples and
 * answers therefore have to agree on ids such as "chat", "sales" and "shop".
 */
import type { ArtifactItem, FolderArtifact } from '@loomdesk/ipc/areas/artifacts'
import type { Gallery } from '../../gallery/gallery.ts'
import { ArtifactList } from './ArtifactList.tsx'
import { ArtifactPanel } from './ArtifactPanel.tsx'
import { DesignPreview } from './DesignPreview.tsx'
import { DesignsCard } from './DesignsCard.tsx'

/**
 * Builds a complete artifact from an id and a title. The id also serves as digest and file name,
 * so ids must differ. The category must be one from the answers, such as "reports"; left out, it
 * is null and the artifact is ungrouped.
 */
const artifactOf = (id: string, title: string, categoryId: string | null = null): FolderArtifact => ({
  id,
  title,
  categoryId,
  owner: { kind: 'session', sessionId: 'chat', projectId: null },
  designId: 'shop',
  exports: [],
  createdBy: 'agent',
  createdAt: '2026-12-30T09:00:00.000Z',
  modifiedAt: '2026-12-30T09:00:00.000Z',
  fileName: `${id}.loomart`,
  bytes: 20_000,
  digest: id,
  openAs: { sessionId: 'chat' },
})
const artifacts = [
  artifactOf('sales', 'Sales in December', 'reports'),
  artifactOf('offer', 'Offer for the school canteen, with breakfast and lunch for two hundred children'),
]
/**
 * The base for permissions: seen spreads it first and then switches single ones on.
 */
const nothing = { edit: false, delete: false, moveToProject: false, returnToSession: false, categorize: false }
/**
 * Turns a listed artifact into one as the panel receives it. If it is not the session's own, the
 * owner spread replaces the one from the artifact, so it must come after it, and no action is
 * allowed.
 */
const seen = (artifact: FolderArtifact, isOwn: boolean): ArtifactItem => ({
  ...artifact,
  ...(!isOwn && { owner: { kind: 'project', projectId: 'shop', sessionId: 'chat' } }),
  section: isOwn ? 'session' : 'project',
  actions: isOwn ? { ...nothing, edit: true, delete: true, categorize: true } : nothing,
})
/**
 * The default color applies only to undefined, not to null. That is why the compose answer turns a
 * null color into undefined before calling this.
 */
const report = (color = '#245b91') => `<!doctype html>
<body style="font: 15px/1.6 sans-serif; padding: 24px">
<h1 style="border-bottom: 2px solid ${color}">Sales in December</h1>
<p>The corner shop sold more bread than ever. Milk stays where it was.</p>`

const scope = { kind: 'global' } as const
/**
 * Fields shared by the sample designs. Each use adds the id, name, default flag and available
 * scopes.
 */
const design = { scope, assets: [], createdAt: '', updatedAt: '', fileName: '', bytes: 0, digest: '' }
/**
 * Being readonly, it is spread into a new array wherever a design needs a mutable one.
 */
const availableScopes = ['global', 'project'] as const

/**
 * The session id picks the state: "chat" has artifacts, a category and a damaged file, "new" is
 * empty, and "gone" makes the list request fail.
 */
const list = (sessionId: string) => (
  <div className="h-60 max-w-110 border border-border">
    <ArtifactList view={{ sessionId }} library={{ sessionId }} sessionId={sessionId} onOpen={() => {}} />
  </div>
)
/**
 * "sales" is composed as the session's own with editing allowed, and "offer" as one of the project
 * with no actions. The name passed in is the same for both.
 */
const panel = (artifactId: string) => (
  <div className="h-90 max-w-110 border border-border">
    <ArtifactPanel
      view={{ sessionId: 'chat' }}
      artifactId={artifactId}
      name="Sales in December"
      onOpen={() => {}}
      onBack={() => {}}
    />
  </div>
)

/**
 * satisfies checks the object against Gallery while keeping its own narrower type.
 */
export default {
  title: 'Artifacts',
  examples: {
    'All artifacts': list('chat'),
    'No artifacts': list('new'),
    'Not readable': list('gone'),
    'An artifact': panel('sales'),
    'One of the project': panel('offer'),
    'A design': (
      <div className="h-90 max-w-110 border border-border">
        <DesignPreview sessionId="chat" designId="shop" name="Shop" onBack={() => {}} />
      </div>
    ),
    Designs: <DesignsCard />,
  },
  answers: {
    'artifacts:list'({ sessionId }) {
      // Thrown so that the example shows how a failed reading looks.
      if (sessionId === 'gone') throw new Error('The folder cannot be read: permission denied.')
      // The id matches the categoryId of the "sales" artifact, which puts it in this group;
      // "offer" has none.
      const categories = sessionId === 'chat' ? [{ id: 'reports', name: 'Reports', order: 0 }] : []
      return { items: [], invalid: [], categories }
    },
    'artifacts:listFolder': ({ sessionId }) => ({
      items: sessionId === 'chat' ? artifacts : [],
      invalid: sessionId === 'chat' ? [{ fileName: 'old.loomart', error: 'The file is damaged.' }] : [],
    }),
    'session:artifactList': ({ sessionId }) =>
      sessionId === 'chat'
        ? [
            {
              artifactId: 'art_1',
              name: 'screenshot.png',
              mimeType: 'image/png',
              sizeBytes: 20_000,
              digest: '',
              createdAt: Date.parse('2026-12-30T09:00:00.000Z'),
            },
          ]
        : [],
    'artifacts:compose': ({ artifactId, appearance }) => ({
      artifact: seen(
        artifacts.find(({ id }) => id === artifactId)!,
        artifactId === 'sales',
      ),
      html: report(appearance?.color ?? undefined),
      color: appearance?.color ?? '#245b91',
    }),
    'designs:compose': {
      design: { ...design, id: 'shop', name: 'Shop', isDefault: true, availableScopes: [...availableScopes] },
      html: report(),
    },
    'designs:list': {
      designs: [
        { ...design, id: 'shop', name: 'Shop', isDefault: true, availableScopes: [...availableScopes] },
        { ...design, id: 'letter', name: 'Letters to suppliers', isDefault: false, availableScopes: ['global'] },
      ],
      effectiveId: 'shop',
      contextScopes: ['global', 'folder', 'session'],
      color: null,
      invalid: [],
    },
  },
} satisfies Gallery
