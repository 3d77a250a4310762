/*
 * Builds the tools for running, listing and revoking previews, bound to the project that the
 * session has when they are listed. Before a run, its declaration looks up the recipe in the
 * settings to tell which effects, folder and commands are at stake; the run itself goes to the
 * runner. Both start from the same input, so the declared command and the one started hang on the
 * same recipe name.
 */
import { findFolderTarget } from '@loomdesk/engine-core/access'
import { verificationRunId } from '@loomdesk/engine-core/artifacts'
import type { LateToolFamily } from '@loomdesk/engine-core/tool-index'
import { declareBuiltinTool } from '@loomdesk/engine-core/tools'
import { createTool, type ToolDeclaration, withoutNulls } from '@loomdesk/engine-shared'
import { PreviewBrowserProfile } from '@loomdesk/ipc/areas/preview'
import { z } from 'zod'
import type { PreviewRunner } from './previewRunner.ts'
import type { PreviewSettingsStore } from './previewSettings.ts'

/**
 * Unknown keys are refused, so a call cannot slip in a command of its own. Leaving out `verify`
 * parses an empty object in its place, which fills in the inner defaults: enabled, 1 attempt,
 * 10,000 ms.
 */
const RunInput = z.strictObject({
  recipeName: z.string().min(1),
  target: z.strictObject({ url: z.string().min(1) }).optional(),
  browserProfile: PreviewBrowserProfile.default('ephemeral'),
  verify: z
    .strictObject({
      enabled: z.boolean().default(true),
      maxAttempts: z.number().int().positive().max(10).default(1),
      timeoutMs: z.number().int().positive().default(10_000),
    })
    .prefault({}),
})

interface Needs {
  runner: PreviewRunner
  settings: Pick<PreviewSettingsStore, 'read'>
  /** Sessions join projects and leave them. */
  getProjectId(): string | undefined
  getFolder(): string
}

/** The tools with which an agent runs its project as the person has said, and looks at it. */
export function describePreviewTools({ runner, settings, getProjectId, getFolder }: Needs): LateToolFamily {
  // The id is fixed in these closures; a session that changes project gets the right tools through
  // a new listing.
  const createTools = (projectId: string) => [
    createTool({
      name: 'preview_run',
      description:
        'Start and verify one declared project preview recipe through the governed preview runtime. Omit target to open the app at the local port actually selected. Never invent a command or bypass the recipe.',
      inputSchema: RunInput,
      declaration: declareRun(projectId),
      timeoutMs: 45_000,
      maxRetries: 0,
      // The caller and the project come after the spread, so they come from the session and not
      // from the input.
      execute: (input, { sessionId: callerId, signal, metadata }) =>
        runner.start({ ...input, callerId, projectId, verificationRunId: verificationRunId(metadata), signal }),
    }),
    createTool({
      name: 'preview_list',
      description:
        'List named preview applications for this project. If empty, inspect the project and use existing command and browser tools to start and open the requested app.',
      inputSchema: z.strictObject({}),
      declaration: { owner: 'application', effects: ['read'], targets: () => [], parallel: true },
      maxRetries: 0,
      execute: async () => JSON.stringify(runner.listRecipes(projectId)),
    }),
    createTool({
      name: 'preview_revoke_profile',
      description: 'Permanently delete the authenticated browser profile for this project when the user requests it.',
      inputSchema: z.strictObject({}),
      declaration: { owner: 'application', effects: ['write'], targets: () => [] },
      maxRetries: 0,
      async execute() {
        // Waiting here keeps a failed removal from being reported as revoked.
        await runner.revokeProfile(projectId)
        return JSON.stringify({ revoked: true })
      },
    }),
  ]

  /** The person is asked about the recipe's command, and what they forbid stays forbidden. */
  function declareRun(projectId: string): ToolDeclaration {
    const findRecipe = (input: unknown) => {
      // The declaration may see input that does not fit the schema. Then `data` is undefined, no
      // name matches, and the call declares neither effects nor commands.
      const { data } = RunInput.safeParse(withoutNulls(input))
      // Settings are read anew on each lookup, so an edited recipe counts at once. One that cannot
      // be parsed has no `recipe` and is treated as absent.
      const found = settings.read(projectId).recipes.find(({ name }) => name === data?.recipeName)
      return found && 'recipe' in found ? found.recipe : undefined
    }
    return {
      owner: 'application',
      // Without a recipe, the call only says so.
      effects: (input) => (findRecipe(input) ? ['run'] : []),
      targets: () => findFolderTarget(getFolder()),
      commands(input) {
        const recipe = findRecipe(input)
        if (!recipe) return []
        const { name, command, args } = recipe
        const job = { name, command, ...(args.length > 0 && { args }) }
        // The recipe is described as a `background_job` call, so its command is declared in the
        // same way as that tool's. A recipe `web` without arguments becomes a job with just `name`
        // and `command`.
        return declareBuiltinTool('background_job', getFolder())?.commands?.(job) ?? []
      },
    }
  }

  return {
    identity: 'previews',
    category: 'workspace',
    isLoose: true,
    async listTools() {
      const projectId = getProjectId()
      return projectId === undefined ? [] : createTools(projectId)
    },
  }
}
