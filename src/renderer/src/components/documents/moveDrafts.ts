/*
 * Carries unsaved drafts of one owner over to new paths, skipping those for which findPlace names
 * no target.
 */
import { forgetDocument, keepAll } from '../files/fileDocuments.ts'
import { deleteFileDraft, listFileDraftsOf, readFileDraft, saveFileDraft } from '../files/fileDrafts.ts'
import { forgetWorkbook } from './workbook.ts'

/** What is not saved of a library's documents goes where they have gone. */
export async function moveDrafts(owner: string, findPlace: (path: string) => string | undefined): Promise<void> {
  keepAll()
  for (const path of await listFileDraftsOf(owner)) {
    const target = findPlace(path)
    const draft = target === undefined ? undefined : await readFileDraft({ owner, path })
    if (target === undefined || !draft) continue
    // The copy is stored before the old draft is deleted, so a failure in between still leaves the
    // text.
    await saveFileDraft({ owner, path: target }, draft)
    forgetDocument(owner, path)
    forgetWorkbook(owner, path)
    await deleteFileDraft({ owner, path })
  }
}
