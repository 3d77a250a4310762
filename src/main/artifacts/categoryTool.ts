/*
 * Builds the tool through which an agent lists and changes the categories of the folder that its
 * session works in. An action checks its required fields, gets the view of the session, and uses
 * the project path of that view to reach the category store. The answer is the resulting list,
 * joined with the number of artifacts in each category. Deletion goes through the artifact library
 * instead of the store, and waits for a confirmation first.
 */
import type { AgentTool } from '@loomdesk/engine-shared'
import type { ArtifactCategory } from '@loomdesk/ipc/areas/artifacts'
import { ARTIFACT_LIBRARY_TOOL_ACTIONS } from '@loomdesk/ipc/constants/artifacts'
import { z } from 'zod'
import type { ArtifactToolNeeds } from './artifactTool.ts'
import type { ArtifactView } from './artifactViews.ts'
import { missingCategory } from './categoryStore.ts'
import { createActionsTool, requireField } from './toolActions.ts'

/**
 * One flat shape serves all the actions, so the fields are optional here and each action demands
 * its own with requireField.
 */
const CategoryInput = z.object({
  action: z.enum(ARTIFACT_LIBRARY_TOOL_ACTIONS.artifact_categories),
  categoryId: z.string().optional().describe('rename, delete'),
  name: z.string().optional().describe('create, rename'),
  categoryIds: z.array(z.string()).optional().describe('reorder: the first ones. All others follow them.'),
})
type CategoryInput = z.output<typeof CategoryInput>

/** The tool with which an agent keeps the groups in which people find the artifacts of a folder. */
export function createCategoryTool(
  { approvals, services }: Pick<ArtifactToolNeeds, 'approvals' | 'services'>,
  sessionId: string,
): AgentTool {
  const { categories, library } = services
  // A function, so that each action asks for the view anew instead of keeping the one from when
  // the tool was made.
  const view = () => services.view({ sessionId })
  const describe = async (seen: ArtifactView, listed: readonly ArtifactCategory[]) => {
    // Callers pass a list that is already changed, so the counting comes after the change. A
    // category that is absent from the map has 0 artifacts.
    const counts = await library.countByCategory(seen)
    return {
      categories: listed.map(({ id, name, order }) => ({
        categoryId: id,
        name,
        order,
        artifacts: counts.get(id) ?? 0,
      })),
    }
  }

  return createActionsTool<CategoryInput>(
    {
      name: 'artifact_categories',
      description:
        'The categories under which the user finds the artifacts of this folder: list, create (name), rename (categoryId, name), reorder (categoryIds), delete (categoryId). All answer the categories as they then are. With a category, none of its artifacts is deleted; the user confirms it.',
      inputSchema: CategoryInput,
      reading: ['list'],
      actions: {
        async list() {
          const seen = await view()
          return describe(seen, await categories.list(seen.projectPath))
        },
        async create(input) {
          const name = requireField(input, 'name')
          const seen = await view()
          return describe(seen, await categories.create(seen.projectPath, name))
        },
        async rename(input) {
          const categoryId = requireField(input, 'categoryId')
          const name = requireField(input, 'name')
          const seen = await view()
          return describe(seen, await categories.rename(seen.projectPath, categoryId, name))
        },
        async reorder(input) {
          const categoryIds = requireField(input, 'categoryIds')
          const seen = await view()
          return describe(seen, await categories.reorder(seen.projectPath, categoryIds))
        },
        async delete(input, { confirm }) {
          const categoryId = requireField(input, 'categoryId')
          const seen = await view()
          // The confirmation shows the name, which the input lacks. Looking it up also makes an
          // unknown id fail before anybody is asked.
          const known = await categories.list(seen.projectPath)
          const category = known.find(({ id }) => id === categoryId)
          if (!category) throw missingCategory(categoryId)
          const artifacts = (await library.countByCategory(seen)).get(categoryId) ?? 0
          // Nothing has changed up to here. If this rejects, the deletion below is not reached.
          await confirm({ action: 'delete', name: category.name, artifacts }, 'Category deletion denied')
          const left = await library.deleteCategory(seen, categoryId)
          return { ...(await describe(seen, left.categories)), uncategorized: left.uncategorized }
        },
      },
    },
    approvals,
  )
}
