/*
 * Keeps the built-in tools in one ordered registry of families, where a family couples its index
 * entry with its tools' declarations and a function that builds them. createDefaultTools lays the
 * caller's settings over the default flags, hands executors and settings to the families in turn,
 * and drops the places that stay empty. declareBuiltinTool reads a map made once from the same
 * registry, so it needs neither executors nor flags. The registry is checked as the module loads:
 * a clash between families throws on import, before anything is built.
 */
import type { AgentTool, ToolDeclaration } from '@loomdesk/engine-shared'
import { browserDeclarations, createBrowserTools } from './browserTools.ts'
import { createApplyPatchTool, createEditorTool, declareApplyPatch, declareEditor } from './editingTools.ts'
import {
  createBackgroundActionTools,
  createBackgroundJobTool,
  declareBackgroundJob,
  jobEndingDeclaration,
  jobReadingDeclaration,
} from './jobTools.ts'
import {
  createWorkspaceLspTool,
  createWorkspaceNotebookTool,
  declareWorkspaceLsp,
  declareWorkspaceNotebook,
} from './languageTools.ts'
import { createSecretTools, secretDeclarations } from './secretTools.ts'
import { createAskQuestionsTool, createAskQuestionTool, questionDeclaration } from './questionTools.ts'
import { createReadFilesTool, declareReadFiles } from './readFiles.ts'
import { createRunCommandsTool, declareRunCommands } from './runCommands.ts'
import { createGlobTool, createSearchHistoryTool, createSearchTool, declareSearch } from './searchTools.ts'
import { createSkillsTool, skillsDeclaration } from './skillsTool.ts'
import { createSubmitAndExitTool, submitDeclaration } from './submitTool.ts'
import {
  defaultToolFlags,
  getActiveEditingTool,
  overlay,
  readOnlyDeclaration,
  type DeclareTool,
  type ToolConfiguration,
} from './toolConfiguration.ts'
import type { ToolExecutors } from './toolExecutors.ts'
import { createWebFetchTool, webFetchDeclaration } from './webTools.ts'

/** Tools that belong together, described for those who look for one. */
export interface ToolIndexDescriptor {
  /**
   * Has to differ from the id of every other family, which the validation enforces.
   */
  id: string
  description: string
  category: 'workspace' | 'web' | 'collaboration' | 'automation' | 'integration' | 'desktop'
  /**
   * One list for the whole family, so editor and apply_patch share theirs.
   */
  permissions: readonly ToolPermission[]
  /** The names that models call. */
  headlessToolNames: readonly string[]
  aliases?: readonly string[]
  /** What people call the things that these tools do. */
  keywords?: readonly string[]
  /** Every agent has them from its first request on. Others wait until an agent looks for them. */
  isAlwaysLoaded?: boolean
}

export type ToolPermission =
  | 'workspace.read'
  | 'workspace.write'
  | 'network.read'
  | 'browser.read'
  | 'browser.interact'
  | 'desktop.read'
  | 'desktop.interact'
  | 'agents.spawn'
  | 'models.read'
  | 'models.control'

/**
 * Declarations stand apart from create because they can be asked for by name when no executor is
 * at hand.
 */
export interface ToolFamily {
  descriptor: ToolIndexDescriptor
  /** What its tools say of themselves, by name. */
  declarations: Readonly<Record<string, DeclareTool>>
  /** Builds its tools, less those that are switched off or have no executor. */
  create: (executors: ToolExecutors, config: ToolConfiguration) => (AgentTool | false | undefined)[]
}

/** The built-in tools, in the order in which models see them. */
export const BUILTIN_TOOL_FACTORY_REGISTRY: readonly ToolFamily[] = [
  {
    descriptor: {
      id: 'read_files',
      description: 'Reads text files and images.',
      category: 'workspace',
      permissions: ['workspace.read'],
      headlessToolNames: ['read_files'],
      keywords: ['open', 'view', 'show', 'cat', 'image', 'file'],
      isAlwaysLoaded: true,
    },
    declarations: { read_files: declareReadFiles },
    create: ({ readFile, notebook }, config) => {
      // Repeats the two conditions under which the workspace_notebook family builds its tool.
      // Change them together, or the hint in read_files would send models to a tool that they do
      // not have.
      const hasNotebookTool = config.enableNotebook && notebook !== undefined
      return [config.enableReadFiles && readFile && createReadFilesTool(readFile, config, { hasNotebookTool })]
    },
  },
  {
    descriptor: {
      id: 'search',
      description: 'Finds text in files, files by their path, and what was said earlier in the conversation.',
      category: 'workspace',
      permissions: ['workspace.read'],
      headlessToolNames: ['search_codebase', 'glob', 'search_history'],
      keywords: ['find', 'grep', 'regex', 'pattern', 'file', 'memory'],
      isAlwaysLoaded: true,
    },
    declarations: { search_codebase: declareSearch, glob: declareSearch, search_history: () => readOnlyDeclaration },
    // One flag governs all three, yet each needs its own executor. With search alone given, this
    // yields the search tool and two undefined places, which createDefaultTools filters out.
    create: ({ search, glob, searchHistory }, config) => [
      config.enableSearch && search && createSearchTool(search, config),
      config.enableSearch && glob && createGlobTool(glob, config),
      config.enableSearch && searchHistory && createSearchHistoryTool(searchHistory),
    ],
  },
  {
    descriptor: {
      id: 'workspace_lsp',
      description: 'Finds compiler errors, declarations and usages in source files.',
      category: 'workspace',
      permissions: ['workspace.read'],
      headlessToolNames: ['workspace_lsp'],
      keywords: ['diagnostics', 'errors', 'symbols', 'references', 'definition', 'types'],
    },
    declarations: { workspace_lsp: declareWorkspaceLsp },
    create: ({ lsp }, config) => [config.enableLsp && lsp && createWorkspaceLspTool(lsp, config)],
  },
  {
    descriptor: {
      id: 'editor',
      description: 'Creates and changes text files.',
      category: 'workspace',
      permissions: ['workspace.read', 'workspace.write'],
      headlessToolNames: ['editor', 'apply_patch'],
      keywords: ['write', 'edit', 'replace', 'create', 'diff', 'patch', 'file'],
      isAlwaysLoaded: true,
    },
    declarations: { editor: declareEditor, apply_patch: declareApplyPatch },
    // Yields one tool at most. Patching is chosen when enableApplyPatch is on and enableEditor is
    // off; with both on, the editor wins, which is why the routing rule for patching models also
    // disables the editor. With both off, the choice still falls on the editor, so its flag has to
    // be tested again here. If patching is chosen without an applyPatch executor, there is no
    // editing tool at all.
    create: ({ editor, applyPatch }, config) => [
      getActiveEditingTool(config) === 'apply_patch'
        ? applyPatch && createApplyPatchTool(applyPatch, config)
        : config.enableEditor && editor && createEditorTool(editor, config),
    ],
  },
  {
    descriptor: {
      id: 'workspace_notebook',
      description: 'Reads and edits Jupyter notebooks.',
      category: 'workspace',
      permissions: ['workspace.read', 'workspace.write'],
      headlessToolNames: ['workspace_notebook'],
      keywords: ['jupyter', 'ipynb', 'cell', 'python'],
    },
    declarations: { workspace_notebook: declareWorkspaceNotebook },
    create: ({ notebook }, config) => [
      config.enableNotebook && notebook && createWorkspaceNotebookTool(notebook, config),
    ],
  },
  {
    descriptor: {
      id: 'run_commands',
      description: 'Runs commands and programs.',
      category: 'workspace',
      permissions: ['workspace.read', 'workspace.write', 'network.read'],
      headlessToolNames: ['run_commands'],
      keywords: ['shell', 'terminal', 'bash', 'powershell', 'execute', 'test', 'build'],
      isAlwaysLoaded: true,
    },
    declarations: { run_commands: declareRunCommands },
    create: ({ bash }, config) => [config.enableBash && bash && createRunCommandsTool(bash, config)],
  },
  {
    descriptor: {
      id: 'background_jobs',
      description: 'Runs programs that outlive a turn, and tells how they stand.',
      category: 'workspace',
      permissions: ['workspace.read', 'workspace.write', 'network.read'],
      headlessToolNames: [
        'background_job',
        'get_background_job_status',
        'cancel_background_job',
        'wait_background_job',
        'read_background_job_log',
      ],
      keywords: ['server', 'watch', 'build', 'log', 'output', 'ssh', 'remote', 'long'],
      isAlwaysLoaded: true,
    },
    declarations: {
      background_job: declareBackgroundJob,
      // Wrapped in a function because the registry expects a DeclareTool; the folder makes no
      // difference to this declaration.
      get_background_job_status: () => jobReadingDeclaration,
      cancel_background_job: () => jobEndingDeclaration,
      wait_background_job: () => jobReadingDeclaration,
      read_background_job_log: () => jobReadingDeclaration,
    },
    // No flag is consulted, so these tools depend on their executors alone, and isToolOn answers
    // false for their names. The job tool takes a folder instead of the settings, so the fallback
    // to the process's folder happens here, once, when the tool is built.
    create: (executors, { cwd = process.cwd() }) => [
      executors.backgroundJob && createBackgroundJobTool(executors.backgroundJob, cwd),
      ...createBackgroundActionTools(executors),
    ],
  },
  {
    descriptor: {
      id: 'fetch_web_content',
      description: 'Reads web pages.',
      category: 'web',
      permissions: ['network.read'],
      headlessToolNames: ['fetch_web_content'],
      keywords: ['url', 'http', 'page', 'site', 'internet', 'documentation', 'download'],
      isAlwaysLoaded: true,
    },
    declarations: { fetch_web_content: () => webFetchDeclaration },
    create: ({ webFetch }, config) => [config.enableWebFetch && webFetch && createWebFetchTool(webFetch, config)],
  },
  {
    descriptor: {
      id: 'browser',
      description: 'Uses web pages in the built-in browser as a person does: opens, reads, clicks and fills them in.',
      category: 'web',
      permissions: ['browser.read', 'browser.interact', 'network.read'],
      headlessToolNames: Object.keys(browserDeclarations),
      keywords: ['web', 'site', 'page', 'click', 'form', 'login', 'screenshot', 'tab', 'console', 'test', 'ui'],
    },
    declarations: Object.fromEntries(
      Object.entries(browserDeclarations).map(([name, declaration]) => [name, () => declaration]),
    ),
    // The names, the declarations and the flag map in the presets are all derived from
    // browserDeclarations, so a tool added there is known in all three places.
    create: (executors, config) => (config.enableBrowser ? createBrowserTools(executors) : []),
  },
  {
    descriptor: {
      id: 'secrets',
      description:
        "Works with the credentials in the user's vault, which the agent never sees: runs commands with them, makes new ones and sorts them.",
      category: 'workspace',
      permissions: ['workspace.read', 'workspace.write', 'network.read'],
      headlessToolNames: Object.keys(secretDeclarations),
      keywords: ['vault', 'secret', 'password', 'credential', 'token', 'api', 'ssh', 'key', 'environment', 'variable'],
    },
    declarations: secretDeclarations,
    // Secrets have no flag of their own and go with enableBrowser. The presets map the names of
    // these tools to the same flag, so a separate flag would have to be introduced in both places.
    create: (executors, config) => (config.enableBrowser ? createSecretTools(executors, config) : []),
  },
  {
    descriptor: {
      id: 'skills',
      description: 'Hands over what people have written for tasks of a kind.',
      category: 'workspace',
      permissions: ['workspace.read'],
      headlessToolNames: ['skills'],
      keywords: ['skill', 'command', 'slash', 'workflow', 'guide'],
      isAlwaysLoaded: true,
    },
    declarations: { skills: () => skillsDeclaration },
    create: ({ skills }, config) => [config.enableSkills && skills && createSkillsTool(skills, config)],
  },
  {
    descriptor: {
      id: 'questions',
      description: 'Asks the user.',
      category: 'collaboration',
      permissions: ['workspace.read'],
      headlessToolNames: ['ask_question', 'ask_questions'],
      keywords: ['clarify', 'choose', 'decide'],
      isAlwaysLoaded: true,
    },
    declarations: { ask_question: () => questionDeclaration, ask_questions: () => questionDeclaration },
    // The submit executor counts as well as its flag. With enableSubmitAndExit on but no submit,
    // the submit tool is not built, so the agent keeps its questions; with both present, the two
    // places here are false.
    create: ({ askQuestion, askQuestions, submit }, config) => {
      // An agent that hands in its answer by itself has nobody to ask.
      const mayAsk = config.enableAskQuestion && !(config.enableSubmitAndExit && submit)
      return [
        mayAsk && askQuestion && createAskQuestionTool(askQuestion),
        mayAsk && askQuestions && createAskQuestionsTool(askQuestions),
      ]
    },
  },
  {
    descriptor: {
      id: 'submit_and_exit',
      description: 'Hands in the final answer and ends the run.',
      category: 'collaboration',
      permissions: ['workspace.read'],
      headlessToolNames: ['submit_and_exit'],
      keywords: ['finish', 'complete', 'done'],
      isAlwaysLoaded: true,
    },
    declarations: { submit_and_exit: () => submitDeclaration },
    // The default flags have this one off, so a submit executor alone adds no tool. The same two
    // conditions silence the questions family and must stay in step with it.
    create: ({ submit }, config) => [config.enableSubmitAndExit && submit && createSubmitAndExitTool(submit, config)],
  },
]

// The function is declared further down, which works because function declarations are hoisted.
// Turned into a const, it would not be initialised yet at this point and the import would fail.
validateBuiltinToolFactoryRegistrations(BUILTIN_TOOL_FACTORY_REGISTRY)

/** Builds the tools whose executors are given, less those that are switched off. */
export function createDefaultTools(options: ToolConfiguration & { executors: ToolExecutors }): AgentTool[] {
  // Taking the executors out leaves plain settings, so the config that tools receive does not
  // carry them.
  const { executors, ...given } = options
  // Families test flags for truth, so an absent flag would switch its tools off; the defaults
  // underneath prevent that. With a bash executor given, enableBash: undefined still yields
  // run_commands, while enableBash: false removes it.
  const config = overlay<ToolConfiguration>(defaultToolFlags, given)
  // flatMap keeps the order of the registry, and the filter removes the false and undefined that
  // families leave for tools they did not build.
  return BUILTIN_TOOL_FACTORY_REGISTRY.flatMap((family) => family.create(executors, config)).filter((tool) => !!tool)
}

/**
 * Keyed by the names in declarations, whereas the validation compares headlessToolNames. Both
 * lists of a family therefore have to name the same tools.
 */
const declarations: ReadonlyMap<string, DeclareTool> = new Map(
  BUILTIN_TOOL_FACTORY_REGISTRY.flatMap((family) => Object.entries(family.declarations)),
)

/** What a built-in tool says of itself, for calls that are known by the tool's name alone. */
export function declareBuiltinTool(name: string, cwd: string): ToolDeclaration | undefined {
  // An unknown name gives undefined. A known one is answered even if its tool is switched off or
  // has no executor, and the folder is applied anew on each call.
  return declarations.get(name)?.(cwd)
}

/** Throws when two families would claim the same name. */
export function validateBuiltinToolFactoryRegistrations(registrations: readonly Partial<ToolFamily>[]): void {
  // Both sets hold only what earlier registrations have claimed. The first problem found throws,
  // so one error is reported at a time.
  const ids = new Set<string>()
  const toolNames = new Set<string>()
  for (const { descriptor, create } of registrations) {
    // Comes first because the later messages quote the descriptor's id. The parameter type is
    // partial, so either part may be absent.
    if (!descriptor) throw new Error('Built-in tool factory registration is missing its descriptor.')
    const { id, headlessToolNames } = descriptor
    if (typeof create !== 'function') throw new Error(`Built-in tool descriptor "${id}" is missing its constructor.`)
    if (ids.has(id)) throw new Error(`Duplicate built-in tool descriptor "${id}".`)
    // With one family naming a and b and the next naming b and c, the second finds b in the set
    // and the error names b.
    const claimed = headlessToolNames.find((name) => toolNames.has(name))
    if (claimed !== undefined) throw new Error(`Built-in tool "${claimed}" belongs to more than one descriptor.`)
    ids.add(id)
    // Has to follow the lookup above; names added before it would make a family clash with itself.
    for (const name of headlessToolNames) toolNames.add(name)
  }
}
