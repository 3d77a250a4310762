/*
 * Builds the set of changes that the artifact list offers, bound to one view. Each change is sent
 * over IPC, has its failure told through one shared helper, and is followed by a reload of the
 * view's folder, so callers need not refresh the list themselves. Questions and dialogs come from
 * the workbench and are answered before anything is sent.
 */
import type { ArtifactCategory, ArtifactScope } from '@loomdesk/ipc/areas/artifacts'
import { ARTIFACT_UI_ACTIONS } from '@loomdesk/ipc/constants/artifacts'
import type { Workbench } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { tellFailure } from '../../store/index.ts'
import { artifactFolderOf } from './artifactFolder.ts'
import { DeleteArtifactDialog } from './DeleteArtifactDialog.tsx'
import type { ShelvedArtifact } from './shelf.ts'

const { projectView } = ARTIFACT_UI_ACTIONS

/** What people do in the list of artifacts. What fails tells them why. */
export function artifactActions({ ask, openDialog }: Pick<Workbench, 'ask' | 'openDialog'>, view: ArtifactScope) {
  const { t } = i18n
  // The reload waits for the work to end, since a reading begun earlier could still show the old
  // state.
  const change = async (work: Promise<unknown>) => {
    await tellFailure(work, t('artifacts.actionFailed'))
    await artifactFolderOf(view).reload()
  }
  return {
    file: (artifact: ShelvedArtifact, categoryId: string | null) =>
      change(invoke(projectView.setCategory.channel, { ...refer(artifact), categoryId })),
    remove(artifact: ShelvedArtifact): void {
      openDialog(DeleteArtifactDialog, {
        title: artifact.title,
        // Only here is the deletion sent; remove itself just opens the dialog.
        onDelete: () => void change(invoke(projectView.delete.channel, refer(artifact))),
      })
    },
    /** Answers the new one. */
    async createCategory(): Promise<ArtifactCategory | undefined> {
      const name = await ask({ title: t('deliverables.newGroup'), label: t('artifacts.categoryName') })
      if (!name?.trim()) return undefined
      // Filled from within create, because change passes no result on. It stays undefined if the
      // request fails.
      let created: ArtifactCategory | undefined
      const create = async () => {
        const categories = await invoke(projectView.createCategory.channel, { ...view, name: name.trim() })
        // The answer is the list of categories, so the new one is sought by the name that was
        // sent. " Reports " is both sent and sought as "Reports".
        created = categories.find((category) => category.name === name.trim())
      }
      await change(create())
      return created
    },
    async renameCategory({ id, name }: ArtifactCategory): Promise<void> {
      const changed = await ask({
        title: t('artifacts.renameGroup', { name }),
        label: t('artifacts.categoryName'),
        initialValue: name,
        confirmLabel: t('common.save'),
      })
      // Cancelling, a blank name and an unchanged one end here without a request or reload.
      // "Reports " counts as unchanged for "Reports".
      if (!changed?.trim() || changed.trim() === name) return
      await change(invoke(projectView.renameCategory.channel, { ...view, categoryId: id, name: changed.trim() }))
    },
    // Takes the ids of all categories in their new order, as the group heading sends them, not
    // just the moved one.
    orderCategories: (categoryIds: string[]) =>
      change(invoke(projectView.reorderCategories.channel, { ...view, categoryIds })),
    /** What is in it stays. */
    deleteCategory: ({ id }: ArtifactCategory) =>
      change(invoke(projectView.deleteCategory.channel, { ...view, categoryId: id })),
  }
}

export type ArtifactActions = ReturnType<typeof artifactActions>

/** Artifacts are changed as those who have them, whoever shows them. */
const refer = ({ openAs, id, digest }: ShelvedArtifact) => ({ ...openAs, artifactId: id, expectedDigest: digest })
