import { z } from 'zod'
import { channel, LOCAL, ofSession, type ChannelArea } from '../contract.ts'
import { setting, type SettingValues } from '../setting.ts'
import { TextEncoding, type FileReading } from './fs.ts'

const id = z.string().min(1)

/** Names a library of documents. Where several fields are given, the first of them counts. */
const LibraryInput = z.strictObject({
  /** A project's own documents, or with `linkedFolderId` a folder elsewhere that is linked to the project. */
  projectFilesId: id.optional(),
  linkedFolderId: id.optional(),
  /** The documents of the session's project, or those of the session itself when it has none. */
  sessionId: id.optional(),
  /** The documents of a folder of the sidebar. */
  folderPath: id.optional(),
  /** The documents of the folder in which the project lies. */
  projectId: id.optional(),
})
export type DocumentLibrary = z.infer<typeof LibraryInput>

/** The path is relative to the library, with "/". */
const DocumentInput = LibraryInput.extend({ path: z.string() })

/** What the file was when it was read. Without it a document can be created, but none is replaced. */
const expectedDigest = z.string().optional()

export interface DocumentEntry {
  name: string
  /** Relative to the library, with "/". */
  path: string
  kind: 'file' | 'folder'
  mime: string
  bytes: number
  /** ISO 8601. */
  modifiedAt: string
  /** What lies in a folder. Absent where a library is too large for one answer: that folder is then listed by its path. */
  children?: DocumentEntry[]
}

export interface DocumentReading extends FileReading {
  path: string
  mime: string
  /** Of the whole file. */
  bytes: number
}

export interface DocumentBytes {
  path: string
  mime: string
  bytes: number
  digest: string
  contentBase64: string
}

export interface WrittenDocument {
  path: string
  bytes: number
  digest: string
}

const CellValue = z.union([z.string(), z.number(), z.boolean(), z.null()])
/** Dates are ISO 8601 in UTC with milliseconds. Texts that begin with "=" are formulas. */
export type CellValue = z.infer<typeof CellValue>

export interface Sheet {
  name: string
  /** The first rows. They may differ in length. A formula counts as its result, or as itself while it has none. */
  rows: CellValue[][]
  /** How far the sheet is used, also beyond `rows`. */
  rowCount: number
  columnCount: number
  /** The formulas in `rows` by their cell, such as "B7", without "=". */
  formulas: Record<string, string>
}

/** The cells of a sheet that change. All others stay as they are. */
export const SheetChanges = z.strictObject({
  /** One that does not exist is added. */
  name: z.string().min(1),
  cells: z.array(
    z.strictObject({
      /** From 0, as in `rows`. */
      row: z.int().nonnegative(),
      column: z.int().nonnegative(),
      /** Null clears the cell. A date among dates becomes one. */
      value: CellValue,
    }),
  ),
})
export type SheetChanges = z.infer<typeof SheetChanges>

export interface WordPreview {
  /** A whole page. It loads nothing from outside. */
  html: string
  /** What could not be taken over. */
  conversionErrors: string[]
}

const side = (label: string) => {
  const problem = `${label} debe ser un entero positivo`
  return z.int(problem).positive(problem)
}
const size = z.strictObject({ width: side('El ancho'), height: side('El alto') })

const ImageTransform = z.strictObject({
  /** Cuts this much from the middle. */
  crop: size.optional(),
  resize: size
    .partial()
    .refine(({ width, height }) => width !== undefined || height !== undefined)
    .optional(),
  /** In degrees, clockwise. */
  rotate: z.number().optional(),
})
export type ImageTransform = z.infer<typeof ImageTransform>

/** A folder elsewhere on the computer whose files belong to a project's documents as well. */
export interface LinkedFolder {
  id: string
  path: string
  readOnly: boolean
}

const ofProject = z.strictObject({ projectId: id })

/** What agents are told about the documents of every project: a pattern of paths, " => " and an instruction. */
export const documentRules = setting('documents.rules', {
  schema: z.array(z.string(), 'La configuración documents.rules no tiene un formato válido'),
  default: ['analisis/** => Los análisis deben guardarse en docs/analisis y usar LoomDoc v1.'],
  mustBeValid: true,
  travels: 'value',
})

const reading = {
  permission: LOCAL,
  remote: (library: DocumentLibrary) =>
    isOfSession(library) ? [...ofSession('read')(library), 'files:read' as const] : ['files:read' as const],
}
const writing = {
  permission: LOCAL,
  remote: (library: DocumentLibrary) =>
    isOfSession(library) ? [...ofSession('write')(library), 'files:read' as const] : ['*' as const],
}
const inWindow = { permission: LOCAL, remote: 'local-only' } as const

function isOfSession(library: DocumentLibrary): library is DocumentLibrary & { sessionId: string } {
  return library.projectFilesId === undefined && library.sessionId !== undefined
}

export const documentChannels = {
  /**
   * Lists a folder and all below: folders first, then files. Without a path it is the whole library. Whoever lists or reads
   * documents gets the event "documents-changed" of their library from then on.
   */
  'documents:list': channel(reading, LibraryInput.extend({ path: z.string().optional() })).answers<DocumentEntry[]>(),
  /** Whether any of these sessions has documents that go with it. */
  'documents:areOwned': channel(
    { permission: LOCAL, remote: 'files:read' },
    z.strictObject({ sessionIds: z.array(id) }),
  ).answers<boolean>(),
  /** `beginning` and `known` are those of "fs:read". */
  'documents:read': channel(
    reading,
    DocumentInput.extend({ beginning: z.literal(true).optional(), known: z.string().optional() }),
  ).answers<DocumentReading>(),
  'documents:readBinary': channel(reading, DocumentInput).answers<DocumentBytes>(),
  'documents:readSpreadsheet': channel(reading, DocumentInput).answers<{
    sheets: Sheet[]
    digest: string
    /** Besides files that nobody may write, those that are no .xlsx: they would lose what they hold besides values. */
    isReadOnly?: true
  }>(),
  'documents:readWord': channel(reading, DocumentInput).answers<WordPreview>(),
  /** Shows the document in the system's file manager. */
  'documents:reveal': channel(inWindow, DocumentInput).answers<void>(),
  /** Without an encoding, the text is written in that of the file which it replaces. */
  'documents:write': channel(
    writing,
    DocumentInput.extend({ content: z.string(), encoding: TextEncoding.optional(), expectedDigest }),
  ).answers<WrittenDocument>(),
  'documents:writeSpreadsheet': channel(
    writing,
    DocumentInput.extend({ sheets: z.array(SheetChanges), expectedDigest }),
  ).answers<WrittenDocument>(),
  /** Writes a changed copy of a picture. */
  'documents:image': channel(
    writing,
    LibraryInput.extend({ inputPath: z.string(), outputPath: z.string(), ...ImageTransform.shape }),
  ).answers<WrittenDocument>(),
  /** Copies a file of the computer into the library. It replaces none. */
  'documents:import': channel(inWindow, DocumentInput.extend({ sourcePath: z.string() })).answers<WrittenDocument>(),
  'documents:createFolder': channel(writing, DocumentInput).answers<void>(),
  /** Moves or renames a document or a folder. It replaces none. */
  'documents:move': channel(writing, LibraryInput.extend({ fromPath: z.string(), toPath: z.string() })).answers<void>(),
  /** Moves it to the system's trash. A folder with something in it goes only with `recursive`. */
  'documents:delete': channel(writing, DocumentInput.extend({ recursive: z.boolean().optional() })).answers<void>(),
  /** Has a model describe the documents for agents. What has not changed since keeps its description. */
  'documents:index': channel(writing, LibraryInput).answers<{
    indexedCount: number
    reusedCount: number
    totalCount: number
  }>(),
  /** Names the model that describes documents. Null when there is none. */
  'documents:indexModel': channel(reading, LibraryInput).answers<string | null>(),
  'documents:linkedFolders': channel({ permission: LOCAL, remote: 'files:read' }, ofProject).answers<LinkedFolder[]>(),
  'documents:linkFolder': channel(
    inWindow,
    ofProject.extend({ path: z.string().min(1), readOnly: z.boolean() }),
  ).answers<LinkedFolder>(),
  /** Nothing in the folder is touched. */
  'documents:unlinkFolder': channel(inWindow, ofProject.extend({ linkedFolderId: id })).answers<void>(),
} satisfies ChannelArea<'documents'>

/** Which library has changed, named as it was asked for. */
export interface DocumentsChange extends DocumentLibrary {
  /** Where something changed last, if it is known. */
  path?: string
  /** Folders were linked to the project, or taken away from it. */
  linksChanged?: true
}

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof documentChannels> {}
  interface EventPayloads {
    'documents-changed': DocumentsChange
  }
  interface Settings extends SettingValues<typeof documentRules> {}
}
