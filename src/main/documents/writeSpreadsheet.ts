import type { WrittenDocument } from '@loomdesk/ipc/areas/documents'
import { DocumentServiceError } from './documentError.ts'
import { office, type SheetChange } from './office/index.ts'
import type { OpenLibrary } from './openLibrary.ts'

interface Options {
  expectedDigest?: string | undefined
}

/** Changes cells of a spreadsheet, or begins one. */
export async function writeSpreadsheet(
  library: OpenLibrary,
  path: string,
  sheets: readonly SheetChange[],
  { expectedDigest }: Options,
): Promise<WrittenDocument> {
  const current = await library.readBinary(path).catch((error: unknown) => {
    // One that cannot be read in this moment must not be replaced by an empty one.
    if (error instanceof DocumentServiceError && error.code === 'not_found') return undefined
    throw error
  })
  return library.writeBinary(path, await office.changeWorkbook(current?.content, sheets), { expectedDigest })
}
