/*
 * Gives each session's agent three tools, and serves the channels that list and open what the
 * session has kept. Made office files and files of the working directory both go through
 * SessionDeliverables, which either writes a document for one day or hands the file over to stay
 * with the session. Findings skip that path and go straight to the artifact store. All of it is
 * wired once, while the tools are made anew for each session id.
 */
import { randomUUID } from 'node:crypto'
import { basename } from 'node:path'
import { findFileTargets } from '@loomdesk/engine-core/access'
import { type AgentTool, createTool, isRecord } from '@loomdesk/engine-shared'
import { deliverableChannels } from '@loomdesk/ipc/areas/deliverables'
import { z } from 'zod'
import { documentMimeFor } from '../../shared/documents/documentMime.ts'
import type { ArtifactServices } from '../artifacts/index.ts'
import type { DocumentService } from '../documents/index.ts'
import { serve } from '../ipc/index.ts'
import type { World } from '../world/index.ts'
import { resolveAgentFolder, type SessionModule } from '../sessions/index.ts'
import { readDeliveredFile } from './deliveredFile.ts'
import { generateOfficeFile } from './generateOfficeFile.ts'
import { listDeliverables, openDeliverable } from './keptDeliverables.ts'
import { OfficeFileInput } from './officeInput.ts'
import { SessionDeliverables } from './sessionDeliverables.ts'

interface Needs extends Pick<World, 'artifactStore'> {
  approvals: Pick<World['approvals'], 'buildSessionScope' | 'findCopy'>
  sessions: Pick<World['sessions'], 'resolveFolder'>
  artifacts: Pick<ArtifactServices, 'openInPanel' | 'renderHtmlToPdf'>
  documents: Pick<DocumentService, 'open'>
}

/** Lets agents hand over files and findings, which the session keeps for the person. */
export function openDeliverables({ approvals, artifacts, artifactStore, documents, sessions }: Needs) {
  const buildSessionScope = (sessionId: string) => approvals.buildSessionScope(sessionId)
  // Asked at each call instead of once per session, so a tool works with the folder that holds at
  // that moment.
  const findFolder = (sessionId: string) => resolveAgentFolder({ approvals, sessions }, sessionId)
  // openInPanel is passed on without its object, so it must not rely on `this` being `artifacts`.
  const needs = { artifactStore, documents, buildSessionScope, openInPanel: artifacts.openInPanel }

  // Declares no targets, because the input names no path. The access check for the document comes
  // later, in SessionDeliverables, once the file name is known.
  const createOfficeTool = (deliverables: SessionDeliverables): AgentTool =>
    createTool({
      name: 'create_artifact',
      description:
        'Make a finished Word (docx), Excel (xlsx), PowerPoint (pptx) or PDF file for the user from structured content, and show it beside the conversation. With temporary, it only lies among the documents, for one day. For a PDF with a design of its own, use `artifacts`.',
      inputSchema: z.object({ artifact: OfficeFileInput }),
      declaration: { owner: 'application', effects: ['write'], targets: () => [], parallel: true },
      timeoutMs: 120_000,
      maxRetries: 0,
      async execute({ artifact }, context) {
        const file = await generateOfficeFile(artifact, artifacts.renderHtmlToPdf)
        // A temporary file has no caption beside it, so the caption becomes its name, after
        // toFileName has replaced what a file name cannot hold.
        if (artifact.temporary) return deliverables.writeTemporary(file.caption, file.content, context)
        // The random part gives every run an id of its own, even when the same content is made
        // twice.
        return deliverables.handOver({ ...file, toolCallId: `office:${randomUUID()}` }, context)
      },
    })

  const createDeliveryTool = (deliverables: SessionDeliverables, sessionId: string): AgentTool =>
    createTool({
      name: 'deliver_file',
      description:
        'Hand a finished file of the working directory over to the user, such as a picture or an archive: it is kept as it is now, and shown beside the conversation.',
      inputSchema: z.object({
        path: z.string().min(1).describe('Relative to the working directory.'),
        caption: z.string().optional().describe('What the user reads. Without it, the path.'),
        temporary: z.boolean().optional().describe('True to keep it for one day only.'),
      }),
      declaration: {
        owner: 'application',
        effects: ['read', 'write'],
        // Input arrives here as an unknown value, so anything but a record gives an undefined path
        // instead of throwing.
        targets: (input) => findFileTargets(isRecord(input) ? input.path : undefined, 'read', findFolder(sessionId)),
        parallel: true,
      },
      timeoutMs: 120_000,
      maxRetries: 0,
      async execute({ path, caption = '', temporary = false }, context) {
        const { approvalGranted } = context
        // Folder and scope are looked up when the tool runs, so both belong to the session as it
        // stands then, not as it was when the tool was made.
        const place = { workspaceRoot: findFolder(context.sessionId), scope: buildSessionScope(context.sessionId) }
        const { content, realPath } = await readDeliveredFile(path, { ...place, approvalGranted })
        // The name comes from the resolved path, not from what the agent wrote, and decides the
        // MIME type too.
        const name = basename(realPath)
        if (temporary) return deliverables.writeTemporary(name, content, context)
        // A caption of blanks counts as none: "  " trims to an empty text, and the path takes its
        // place.
        const file = { content, mimeType: documentMimeFor(name), caption: caption.trim() || path }
        // With the real path, SessionDeliverables can tell that the file already lies among the
        // documents and show that one instead of writing a second copy. The name supplies the
        // extension that a caption may lack.
        const source = { name, realPath }
        const kept = await deliverables.handOver({ ...file, source, toolCallId: `deliver:${randomUUID()}` }, context)
        return { ...kept, path }
      },
    })

  // Works without SessionDeliverables, since findings are neither written as a document nor opened
  // in the panel from here.
  const createFindingsTool = (sessionId: string): AgentTool =>
    createTool({
      name: 'report_findings',
      description: 'Report what a review has found, each with the place in the code. The user gets them as a list.',
      inputSchema: z.object({ findings: z.array(Finding).min(1), caption: z.string().optional() }),
      declaration: { owner: 'application', effects: ['read'], targets: () => [], parallel: true },
      maxRetries: 0,
      async execute({ findings: reported, caption = 'Findings' }) {
        // The findings go in twice, as the JSON content and as a field of their own. Taking them
        // out of the answer keeps the list from appearing again inside the preview.
        const { findings, ...preview } = await artifactStore.write({
          sessionId,
          ownerId: `session:${sessionId}`,
          toolCallId: `findings-${randomUUID()}`,
          mimeType: 'application/json',
          content: JSON.stringify({ findings: reported }),
          caption,
          presentation: 'render',
          retention: 'session',
          findings: reported,
        })
        return { preview, findings }
      },
    })

  const sessionModule: SessionModule = {
    tools(sessionId) {
      // Both file tools share this object. It holds only the needs and the session id, so parallel
      // calls do not disturb each other through it.
      const deliverables = new SessionDeliverables(needs, sessionId)
      return {
        identity: 'deliverables',
        category: 'workspace',
        permissions: ['workspace.read', 'workspace.write'],
        tools: [
          createOfficeTool(deliverables),
          createDeliveryTool(deliverables, sessionId),
          createFindingsTool(sessionId),
        ],
      }
    },
  }
  const channels = serve(deliverableChannels, {
    'session:artifactList': ({ sessionId }) => listDeliverables(artifactStore, sessionId),
    'session:artifactOpen': ({ sessionId, artifactId }) => openDeliverable(artifactStore, sessionId, artifactId),
  })
  return { channels, sessionModule }
}

/**
 * Stands below its use, which works because createFindingsTool reads it only when a session's
 * tools are made, after the module has loaded. Lines count from 1, so 0 is refused.
 */
const Finding = z.object({
  file: z.string().describe('Relative to the workspace.'),
  line: z.int().positive(),
  priority: z.enum(['low', 'medium', 'high', 'critical']),
  category: z.string().describe('Such as "bug" or "security".'),
  summary: z.string(),
  scenario: z.string().describe('How it comes about, and what it does.'),
})
