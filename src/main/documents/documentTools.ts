/*
 * Builds the set of tools through which one session's agent works with documents. Each tool is a
 * plan with an input schema, the paths it touches and a `run`; `plan` turns it into an agent tool
 * that opens the library, checks access and only then runs. The tools of a set share `seen`, which
 * holds the digest of the state that the agent last knew of a document. Reading fills it, and
 * patches and spreadsheet edits use it to refuse work on a document that has changed since.
 */
import type { PathScope } from '@loomdesk/engine-core/access'
import type { SessionToolFamily } from '@loomdesk/engine-core/tool-index'
import {
  type AgentTool,
  type AgentToolContext,
  createTool,
  type ToolTarget,
  withoutNulls,
} from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import { documentRules } from '@loomdesk/ipc/areas/documents'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'
import { createDocumentFilter, findTargets, requireAccess, requireWholeFolder } from './documentAccess.ts'
import { invalidOperation } from './documentError.ts'
import type { DocumentService, DocumentServiceNeeds } from './documentService.ts'
import type { FileDigests } from './hashFile.ts'
import { office } from './office/index.ts'
import type { OpenLibrary } from './openLibrary.ts'
import { countFitting, cutSheet, describeListing, MAX_RESULT_CHARS } from './toolResults.ts'
import { transformImage } from './transformImage.ts'
import { writeSpreadsheet } from './writeSpreadsheet.ts'

export interface DocumentToolNeeds extends Pick<ServiceBase, 'config'>, Pick<DocumentServiceNeeds, 'getSession'> {
  service: DocumentService
  digests: FileDigests
  /** Finds where the project lies on this computer, if that is known without asking anybody. */
  findProjectPath(projectId: string): string | undefined
  /** What the session's agent, or one that works for it, may touch. */
  buildSessionScope(sessionId: string): PathScope
}

/**
 * The limit when a call names none; `maxBytes` may lie above it. As base64, 60,000 bytes become
 * 80,000 characters.
 */
const MAX_BINARY_BYTES = 60_000

/** A text that may be missing. Some models write "" for whatever they leave out. */
const optionalText = z
  .string()
  .trim()
  .optional()
  .transform((value) => value || undefined)

/**
 * An empty `scope` or `linkedFolderId` becomes undefined here, so `openLibrary` has one kind of
 * absence to test for.
 */
const LibraryInput = z.object({
  scope: z
    .enum(['project', 'folder', 'session', ''])
    .optional()
    .transform((value) => value || undefined)
    .describe(
      'Whose documents: those of the shared project, of the whole folder, or of this conversation alone. Without it, the project if there is one, else the folder.',
    ),
  linkedFolderId: optionalText.describe('One of documents_linked_folders.'),
})
type LibraryInput = z.output<typeof LibraryInput>

/**
 * Not empty, so it cannot mean the library's root. `documents_list` has an optional path of its
 * own for that.
 */
const path = z.string().min(1).describe('Relative to these documents, with "/".')
const DocumentInput = LibraryInput.extend({ path })
/**
 * Where it is left out, the tools differ: `documents_write` passes on nothing, `documents_patch`
 * takes the digest in `seen`, `documents_edit_excel` takes that or else a fresh one, and
 * `documents_format` takes the one it has just read.
 */
const expectedDigest = optionalText.describe('The digest that the last reading has answered.')
const cellValue = z.union([z.string(), z.number(), z.boolean(), z.null()])

/**
 * What sets one tool apart from the others. Besides the access check, `touches` decides the
 * declared effects and whether calls may run in parallel; a plan without it counts as reading and
 * has no targets to check.
 */
interface ToolPlan<Schema extends z.ZodType> {
  name: string
  description: string
  input: Schema
  /** The documents that a call touches, in the library that it means. */
  touches?: { kind: ToolTarget['kind']; paths: (input: z.output<Schema>) => readonly string[] }
  /**
   * Called after the library is open and access to the touched paths is granted. What lies inside
   * a touched folder is for `run` to filter or check.
   */
  run(input: z.output<Schema>, library: OpenLibrary, call: Call): unknown
}

interface Call {
  scope: PathScope
  context: AgentToolContext
}

/** The tools with which an agent reads and changes the documents that it shares with people. */
export function createDocumentTools(needs: DocumentToolNeeds, sessionId: string): SessionToolFamily {
  const { service, digests, config, buildSessionScope } = needs
  /** What the agent has seen last, by the document's real path: its positions and rows are those of that state. */
  const seen = new Map<string, string>()
  const remember = (library: OpenLibrary, document: { path: string; digest: string }) =>
    void seen.set(library.locate(document.path), document.digest)

  // Does not wait for anything, because `targets` has to answer at once. That is why it builds the
  // root from `locateOwn` and `findProjectPath` instead of calling `service.open`.
  function openLibrary({ scope, linkedFolderId }: LibraryInput): OpenLibrary {
    // Asked for at each call, so a project that the session gains or loses later counts from the
    // next call on.
    const { projectPath, projectId } = needs.getSession(sessionId)
    if (linkedFolderId !== undefined) {
      // A link belongs to a project, so another scope beside it is refused rather than ignored:
      // `linkedFolderId` with `scope: 'folder'` fails even in a session that has a project.
      if (projectId !== undefined && (scope ?? 'project') === 'project') {
        return service.openRoot(service.resolveLinkedRoot(projectId, linkedFolderId))
      }
      const message = 'Las carpetas vinculadas requieren el alcance del proyecto de esta sesión'
      throw localizedError(message, 'documentFailures.linkedScope')
    }
    if (scope === 'session') return service.openRoot(service.locateOwn({ projectPath, projectId }, sessionId))
    // An explicit "project" must not slip back to the folder, or the agent would take one library
    // for the other. Without a scope, the folder is the normal fallback.
    if (projectId === undefined && scope === 'project') {
      const message = 'Esta sesión no está vinculada a ningún proyecto; usa scope="folder" o scope="session".'
      throw localizedError(message, 'project.notAttached')
    }
    // Leaves the project's id out on purpose: with it, `locateOwn` would be asked for the
    // project's documents.
    if (projectId === undefined || scope === 'folder') return service.openRoot(service.locateOwn({ projectPath }))
    // Where the project's place is not known without asking, the session's own folder stands in
    // for it.
    const ownPath = needs.findProjectPath(projectId) ?? projectPath
    return service.openRoot(service.locateOwn({ projectPath: ownPath, projectId }))
  }

  // `targets` and `execute` go through the same `listTargets`, so what is declared beforehand and
  // what is checked at the call follow one rule. Change them together.
  function plan<Schema extends z.ZodType<LibraryInput>>(tool: ToolPlan<Schema>): AgentTool {
    const { name, description, input: inputSchema, touches } = tool
    const listTargets = (input: z.output<Schema>, library: OpenLibrary) =>
      touches ? findTargets(library, touches.paths(input), touches.kind) : []
    return createTool({
      name,
      description,
      inputSchema,
      declaration: {
        owner: 'application',
        effects: touches?.kind === 'write' ? ['read', 'write'] : ['read'],
        targets(input) {
          // The declaration parses the input itself, for it also has to cope with input that does
          // not fit the schema. Such a call has no targets.
          const { success, data } = inputSchema.safeParse(withoutNulls(input))
          try {
            return success ? listTargets(data, openLibrary(data)) : []
          } catch {
            // The call fails for the same reason, and says it.
            return []
          }
        },
        parallel: touches?.kind !== 'write',
      },
      timeoutMs: 120_000,
      maxRetries: 0,
      async execute(input, context) {
        // Opened anew instead of taken over from `targets`, so the session and its links are
        // looked at as they are now.
        const library = openLibrary(input)
        // The scope is that of the calling session, while the library belongs to the session for
        // which the set was made.
        const scope = buildSessionScope(context.sessionId)
        // Has to come before `run`. It is not awaited, so a refusal must be thrown at once to keep
        // the tool from starting.
        requireAccess(listTargets(input, library), scope, context.approvalGranted)
        return tool.run(input, library, { scope, context })
      },
    })
  }

  const reading = { kind: 'read', paths: (input: { path: string }) => [input.path] } as const
  const writing = { ...reading, kind: 'write' } as const

  // The one way to read text that also fills `seen`.
  const readText = async (library: OpenLibrary, document: string) => {
    const { encoding: _, ...reading } = await library.read(document)
    // A text that the library itself has cut is not remembered. One that was read whole is, even
    // if `documents_read` then shows just a part: patches to that part can work.
    if (!reading.truncated) remember(library, reading)
    return reading
  }

  const tools = [
    plan({
      name: 'documents_linked_folders',
      description: 'List the folders elsewhere on the computer that are linked to the documents of the project.',
      input: LibraryInput,
      // The library is not used, but `execute` has opened it before: without a project, `scope:
      // 'project'` fails there, while no scope gives an empty list.
      run() {
        const { projectId } = needs.getSession(sessionId)
        return projectId === undefined ? [] : service.links.list(projectId)
      },
    }),
    plan({
      name: 'documents_list',
      description: 'List the documents that people and agents share, or those of one folder.',
      input: LibraryInput.extend({ path: optionalText }),
      touches: { kind: 'read', paths: (input) => [input.path ?? ''] },
      async run(input, library, { scope }) {
        // Access was checked for the listed folder alone. The filter leaves out what the agent may
        // not read further down.
        const listed = await library.list(input.path, createDocumentFilter(library, scope))
        return describeListing(listed, digests)
      },
    }),
    plan({
      name: 'documents_search',
      description: 'Find the lines of the documents that hold a text, whatever its letter case.',
      input: LibraryInput.extend({ query: z.string(), limit: z.number().optional().describe('Up to 200.') }),
      touches: { kind: 'read', paths: () => [''] },
      // The target is the whole library, so `mayRead` has to sort out single documents. The signal
      // lets the search stop when the call is cancelled.
      run: ({ query, limit }, library, { scope, context: { signal } }) =>
        library.search(query, { limit, signal, mayRead: createDocumentFilter(library, scope) }),
    }),
    plan({
      name: 'documents_validate',
      description: 'Check a Markdown document against the rules of LoomDoc.',
      input: DocumentInput,
      touches: reading,
      async run(input, library) {
        const { binary, mime, content } = await library.read(input.path)
        // The rules are about text, so any other file passes without being parsed.
        if (binary || !mime.startsWith('text/')) return { valid: true, errors: [] }
        const { parseLoomDoc } = await import('../../shared/loomDoc.ts')
        const { errors } = parseLoomDoc(content)
        return { valid: errors.length === 0, errors }
      },
    }),
    plan({
      name: 'documents_format',
      description: 'Tidy the white space of a Markdown document.',
      input: DocumentInput.extend({ expectedDigest }),
      touches: writing,
      async run(input, library) {
        const { binary, mime, truncated, content, digest, path: name } = await library.read(input.path)
        if (binary || !mime.startsWith('text/')) {
          const message = `No se puede formatear un binario: "${name}"`
          throw invalidOperation(message, 'documentFailures.notText', { path: name })
        }
        // Writing back a text that was cut would lose its end.
        if (truncated) throw invalidOperation(`El documento "${name}" supera el límite de edición`, 'files.tooLarge')
        const { formatLoomDoc } = await import('../../shared/loomDoc.ts')
        const formatted = formatLoomDoc(content)
        // Nothing is written when the text is tidy already; the digest stays valid.
        if (formatted === content) return { changed: false, path: name, digest }
        // The digest from the reading above catches a change made while the text was being tidied.
        // The result does not go into `seen`: the white space has moved the positions, so the
        // agent has to read again before it patches.
        const written = await library.write(name, formatted, { expectedDigest: input.expectedDigest ?? digest })
        return { changed: true, ...written }
      },
    }),
    plan({
      name: 'documents_read',
      description:
        'Read a text document. A long one comes in parts: go on at "nextStart". Its digest proves to documents_write that you know all that you replace.',
      input: DocumentInput.extend({ start: z.int().nonnegative().optional().describe('In characters, from 0.') }),
      touches: reading,
      async run({ path: document, start = 0 }, library) {
        const { content, digest, ...reading } = await readText(library, document)
        // Positions count in the whole text. If 40 of 100 characters fit, the first answer holds 0
        // to 40 with `nextStart` 40, and the next begins there. A `start` beyond the end gives an
        // empty part.
        const part = content.slice(start, start + countFitting(content.slice(start)))
        const nextStart = start + part.length
        // Any part shorter than the text counts as incomplete, the last one too. It then comes
        // without a digest and, at the end, without `nextStart`. An empty document is whole.
        const isWhole = part.length === content.length && !reading.truncated
        if (isWhole) return { ...reading, digest, content }
        return { ...reading, truncated: true, content: part, ...(nextStart < content.length && { nextStart }) }
      },
    }),
    plan({
      name: 'documents_read_binary',
      description: 'Read a small file as base64.',
      input: DocumentInput.extend({ maxBytes: z.int().positive().optional() }),
      touches: reading,
      async run({ path: document, maxBytes = MAX_BINARY_BYTES }, library) {
        const { content, ...file } = await library.readBinary(document)
        // Compares the size of the file itself, not that of its longer base64 form.
        if (file.bytes > maxBytes) {
          const message = `El binario "${file.path}" ocupa ${file.bytes} bytes y supera el límite solicitado de ${maxBytes}`
          throw invalidOperation(message, 'documentFailures.overLimit', { path: file.path })
        }
        return { ...file, encoding: 'base64', content: content.toString('base64') }
      },
    }),
    plan({
      name: 'documents_read_excel',
      description: 'Read the first rows of a spreadsheet, with its formulas.',
      input: DocumentInput.extend({ sheet: optionalText, maxRows: z.int().positive().optional() }),
      touches: reading,
      async run({ path: document, sheet, maxRows = Infinity }, library) {
        const { content, digest, path: name } = await library.readBinary(document)
        const { sheets } = await office.readWorkbook(content)
        // Remembered although the answer may show fewer rows, since the rows that are shown keep
        // their numbers.
        remember(library, { path: name, digest })
        const wanted = sheet?.toLowerCase()
        // A name that no sheet bears gives an empty list, not a failure.
        const chosen = wanted === undefined ? sheets : sheets.filter((one) => one.name.toLowerCase() === wanted)
        // The sheets share the room evenly: with four of them, each gets a quarter. The 1 avoids a
        // division by zero when none was chosen.
        const share = MAX_RESULT_CHARS / Math.max(1, chosen.length)
        return { path: name, digest, sheets: chosen.map((one) => cutSheet(one, maxRows, share)) }
      },
    }),
    plan({
      name: 'documents_edit_excel',
      description:
        'Change cells of an .xlsx file, or add rows below its last one. All else in it stays. A text that begins with "=" is a formula, and an ISO date among dates becomes one.',
      input: DocumentInput.extend({
        sheet: optionalText.describe('The first one, when it is left out.'),
        updates: z
          .array(
            z.object({
              row: z.int().positive().describe('From 1.'),
              col: z.int().positive().describe('From 1.'),
              value: cellValue.optional().describe('Without one, the cell is emptied.'),
            }),
          )
          .optional(),
        appendRows: z.array(z.array(cellValue)).optional(),
        expectedDigest,
      }),
      touches: writing,
      async run({ path: document, sheet, updates = [], appendRows, expectedDigest: expected }, library) {
        // Read for the digest and the path; the content is not needed here.
        const { digest, path: name } = await library.readBinary(document)
        // From counting at 1 to counting at 0: row 1, column 1 becomes 0, 0. A missing value
        // becomes null, which empties the cell.
        const cells = updates.map(({ row, col, value = null }) => ({ row: row - 1, column: col - 1, value }))
        // The digest from the agent's own reading goes before the fresh one, or a change since
        // that reading would pass unnoticed. The fresh one serves a file that the agent has not
        // read, and covers just the time until the write.
        const written = await writeSpreadsheet(library, name, [{ name: sheet, cells, appendRows }], {
          expectedDigest: expected ?? seen.get(library.locate(name)) ?? digest,
        })
        // The rows have not moved, so the reading stays valid.
        remember(library, written)
        return { ...written, updated: true }
      },
    }),
    plan({
      name: 'documents_read_word',
      description: 'Read the text of a .docx file.',
      input: DocumentInput,
      touches: reading,
      async run(input, library) {
        const { content, digest, path: name } = await library.readBinary(input.path)
        const { text, paragraphs } = await office.readWord(content)
        // Twice the length, because the answer would hold the text and its paragraphs. Measured as
        // JSON, where a line break or a quote takes two characters.
        const isWhole = 2 * JSON.stringify(text).length < MAX_RESULT_CHARS
        // The paragraphs repeat the text, so a long one comes without them.
        return isWhole
          ? { path: name, digest, text, paragraphs }
          : { path: name, digest, text: text.slice(0, countFitting(text)) }
      },
    }),
    plan({
      name: 'documents_write',
      description: 'Create a text document, or replace one that you have read as a whole.',
      input: DocumentInput.extend({
        content: z.string(),
        expectedDigest,
        temporary: z.boolean().optional().describe('Hand a new file over to the user for one day.'),
      }),
      touches: writing,
      async run({ temporary, linkedFolderId, path: document, content, expectedDigest: expected }, library) {
        if (!temporary) {
          // `seen` is not used as a fallback here. The agent has to quote the digest, which
          // `documents_read` gives out only with a whole text.
          const written = await library.write(document, content, { expectedDigest: expected })
          // The agent knows what it has just written, so it may patch it without reading it first.
          remember(library, written)
          return written
        }
        if (linkedFolderId !== undefined) {
          throw localizedError(
            'Los archivos temporales solo se guardan en los documentos propios',
            'documentFailures.temporary',
          )
        }
        // A digest means that something is to be replaced, and a temporary file is always a new
        // one.
        if (expected !== undefined) throw new Error('Temporary creation requires a new file')
        // Goes to the session's library whatever `scope` the call named, so the answered path
        // counts from there.
        return openLibrary({ scope: 'session', linkedFolderId: undefined }).writeTemporary(
          document,
          Buffer.from(content),
        )
      },
    }),
    plan({
      name: 'documents_patch',
      description:
        'Replace ranges of a text document. Positions are characters from 0 in the text that you have read last, the end not included.',
      input: DocumentInput.extend({
        patches: z.array(z.object({ start: z.number(), end: z.number(), text: z.string() })).min(1),
        expectedDigest,
      }),
      touches: writing,
      // The positions belong to the text last seen, hence its digest. The result is not
      // remembered: putting five characters in place of four moves all that follows by one, so
      // another patch needs a new reading.
      run: ({ path: document, patches, expectedDigest: expected }, library) =>
        library.patch(document, patches, { expectedDigest: expected ?? seen.get(library.locate(document)) }),
    }),
    plan({
      name: 'documents_create_folder',
      description: 'Create a folder for documents.',
      input: DocumentInput,
      touches: writing,
      run(input, library) {
        library.createFolder(input.path)
        return { created: true, path: input.path }
      },
    }),
    plan({
      name: 'documents_move',
      description: 'Move or rename a document or a folder. It replaces none.',
      input: LibraryInput.extend({ fromPath: path, toPath: path }),
      touches: { kind: 'write', paths: ({ fromPath, toPath }) => [fromPath, toPath] },
      async run({ fromPath, toPath }, library, { scope }) {
        // The access check covers the two named paths, but moving a folder takes along all that is
        // in it. This has to pass before anything moves.
        await requireWholeFolder(library, fromPath, scope)
        library.move(fromPath, toPath)
        return { moved: true }
      },
    }),
    plan({
      name: 'documents_delete',
      description: 'Move a document, or an empty folder, to the trash.',
      input: DocumentInput,
      touches: writing,
      async run(input, library) {
        await library.remove(input.path)
        return { deleted: true, path: input.path }
      },
    }),
    plan({
      name: 'documents_rules',
      description: 'Read where the user wants which documents to be, and how they are to be written.',
      input: LibraryInput,
      // The rules come from the settings and are the same for every library.
      run: () => config.get(documentRules),
    }),
    plan({
      name: 'documents_image',
      description: 'Cut, resize or turn a picture. The result is a new file.',
      input: LibraryInput.extend({
        inputPath: path,
        outputPath: path,
        crop: z.object({ width: z.int().positive(), height: z.int().positive() }).optional(),
        resize: z.object({ width: z.int().positive(), height: z.int().positive() }).partial().optional(),
        rotate: z.number().optional().describe('In degrees, clockwise.'),
      }),
      touches: { kind: 'write', paths: ({ inputPath, outputPath }) => [inputPath, outputPath] },
      // A plan has one `kind` for all its paths, so the source picture is checked as a write
      // target too, like the output.
      run: (input, library) => transformImage(library, input),
    }),
  ]
  return {
    identity: 'document_tools',
    category: 'workspace',
    permissions: ['workspace.read', 'workspace.write'],
    tools,
  }
}
