/*
 * Describes, for each kind of thing, how it is made, removed where that is supported, and listed
 * again. Callers know a thing only by the name they gave to make, so list has to give back exactly
 * that string, once for each thing found. Most of the work is plain channel calls; what an agent
 * has to make goes through callTool, and changes to something shared go through untilNobodyElse,
 * which reads it afresh for each attempt. Refusals that come as an answer and not as an error are
 * turned into errors by requireSuccess.
 */
import { mkdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { callTool } from './callTool.ts'
import { type Ask, type Place, requireSuccess, VAULT_PASSWORD } from './place.ts'

/** What people and agents make, and what has to last from then on. */
export interface Kind {
  /**
   * Has to reject when the thing was not made, because LastingThings counts it as there once this
   * resolves.
   */
  make(place: Place, name: string): Promise<unknown>
  /**
   * A kind without it is only ever made: LastingThings picks for removal only things whose kind
   * has it.
   */
  remove?(place: Place, name: string): Promise<unknown>
  /** The names of all that are there. */
  list(place: Place): Promise<string[]>
}

const inLocalEnvironment = { environmentId: 'local' } as const

/** They belong to a session, and go with it. */
export const sessionKinds = {
  'task of a plan': {
    // The name serves as id and title, so remove can address the task without looking it up, while
    // list compares titles.
    make: ({ ask, sessionId }, name) =>
      ask('session:planUserEdit', {
        sessionId,
        ops: [{ op: 'add', id: name, title: name, status: 'pending', type: 'task' }],
      }),
    remove: ({ ask, sessionId }, name) => ask('session:planUserEdit', { sessionId, ops: [{ op: 'remove', id: name }] }),
    list: async ({ ask, sessionId }) => (await ask('session:planGet', { sessionId })).items.map(({ title }) => title),
  },
  note: {
    make: ({ ask, sessionId }, text) => ask('projectMemory:create', { sessionId, kind: 'fact', text }),
    list: async ({ ask, sessionId }) => (await ask('projectMemory:list', { sessionId })).map(({ text }) => text),
  },
  memory: {
    make: ({ ask, sessionId }, name) =>
      ask('memory:write', { sessionId, fileName: `${name}.md`, description: name, text: name }),
    remove: ({ ask, sessionId }, name) => ask('memory:delete', { sessionId, fileName: `${name}.md` }),
    // The name is looked for in the description, and an entry without one becomes an empty string,
    // which matches no name.
    list: async ({ ask, sessionId }) =>
      (await ask('memory:list', { sessionId })).entries.map(({ description = '' }) => description),
  },
  comment: {
    make: ({ ask, sessionId }, body) =>
      ask('session:artifactComment', { sessionId, commentId: body, file: 'watched.txt', line: 1, body }),
    list: async ({ ask, sessionId }) => (await ask('comment:list', { sessionId })).map(({ summary }) => summary),
  },
  file: {
    make: ({ ask, sessionId }, path) =>
      ask('fs:write', { sessionId, path, content: path, encoding: { name: 'utf-8', bom: false }, digest: null }),
    list: async ({ ask, sessionId }) => (await ask('fs:tree', { sessionId, path: '' })).map(({ name }) => name),
  },
  job: {
    // The command adds its name to jobs.txt, so a second run would leave a second line there. The
    // list below sees only the jobs themselves.
    make: ({ ask, sessionId }, name) =>
      ask('backgroundJob:start', {
        sessionId,
        name,
        command: `echo ${name} >> jobs.txt`,
        kind: 'local',
        completionMode: 'pending',
      }),
    list: async ({ ask, sessionId }) => (await ask('backgroundJob:list', { sessionId })).map(({ name }) => name),
  },
  'message of another session': {
    make: ({ ask, sessionId, toolUserId }, text) =>
      ask('session:sendMessage', { sourceSessionId: toolUserId, targetSessionId: sessionId, text }),
    // Messages that were read still count, or one would seem lost as soon as the session had read
    // it.
    list: async ({ ask, sessionId }) =>
      (await ask('session:mailbox', { sessionId, includeRead: true })).map(({ text }) => text),
  },
} satisfies Record<string, Kind>

const ofProject = {
  'task of a checklist': {
    make: ({ ask, projectId, checklistId }, title) =>
      ask('checklist:createItem', { projectId, checklistId, categoryId: null, title }).then(requireSuccess),
    list: async ({ ask, projectId, checklistId }) => {
      const { checklist } = requireSuccess(await ask('checklist:get', { projectId, checklistId }))
      return checklist.items.map(({ title }) => title)
    },
  },
  project: {
    make: ({ ask }, title) =>
      ask('project:create', { organizationId: 'local', title, idea: '', repoPath: '/' }).then(requireSuccess),
    remove: async ({ ask }, name) => {
      // The id is not kept when the project is made, so it is found by title. If there is no such
      // project, nothing is deleted and nothing fails.
      const project = (await listProjects(ask)).find(({ title }) => title === name)
      if (project) requireSuccess(await ask('project:delete', { projectId: project.id }))
    },
    list: async ({ ask }) => (await listProjects(ask)).map(({ title }) => title),
  },
  'part of an analysis': {
    make: ({ ask, projectId }, text) =>
      untilNobodyElse(async () => {
        // The version belongs to the very document that is changed below. Both are read again on
        // each attempt, so that a retry adds its risk to what others have written meanwhile and
        // does not overwrite it.
        const { version, document } = requireSuccess(await ask('project:get', { projectId })).project
        const risks = [...(document.analysis.risks ?? []), { id: text, text }]
        const changed = { ...document, analysis: { ...document.analysis, risks } }
        requireSuccess(await ask('project:update', { projectId, version, document: changed }))
      }),
    async list({ ask, projectId }) {
      const { document } = requireSuccess(await ask('project:get', { projectId })).project
      return (document.analysis.risks ?? []).map(({ text }) => text)
    },
  },
  'plan of a project': {
    // The title is also the session id, which is why remove can pass it on directly.
    make: ({ ask, projectId }, title) =>
      ask('session:projectCreate', { projectId, sessionId: title, title }).then(requireSuccess),
    remove: ({ ask, projectId }, title) =>
      ask('session:projectRemove', { projectId, sessionId: title }).then(requireSuccess),
    list: async ({ ask, projectId }) =>
      requireSuccess(await ask('session:projectPlans', { projectId })).plans.map(({ title }) => title),
  },
  contribution: {
    make: ({ ask, projectId }, text) => ask('project:contribute', { projectId, text }).then(requireSuccess),
    list: async ({ ask, projectId }) =>
      requireSuccess(await ask('project:contributions', { projectId })).contributions.map(({ text }) => text),
  },
  flowboard: {
    make: ({ ask, projectId }, title) =>
      ask('project:flowboardCreate', { projectId, ...inLocalEnvironment, title, request: title }).then(requireSuccess),
    remove: async ({ ask, projectId }, name) => {
      const { flowboards } = requireSuccess(await ask('project:flowboardList', { projectId }))
      // A board that is already gone is passed over without an error, as with projects.
      const flowboard = flowboards.find(({ title }) => title === name)
      if (flowboard) requireSuccess(await ask('project:flowboardDelete', { projectId, flowboardId: flowboard.id }))
    },
    list: async ({ ask, projectId }) => {
      const { flowboards } = requireSuccess(await ask('project:flowboardList', { projectId }))
      // Each board has a session with the role “flowboard” under the same id, and the two lists
      // are compared by these ids.
      const conversations = (await ask('session:list')).filter(({ role }) => role === 'flowboard')
      const [boardIds, conversationIds] = [flowboards, conversations].map((all) => new Set(all.map(({ id }) => id)))
      // A board without its conversation is as wrong as two, and so is a conversation without its board.
      const halves = [...flowboards, ...conversations].filter(
        ({ id }) => !boardIds!.has(id) || !conversationIds!.has(id),
      )
      // A complete board counts once. A board alone counts once as a board and once as a half, and
      // a conversation alone once by the filter and once as a half. Both make two, which no state
      // in LastingThings allows, so a half is reported even for a board that was being made or
      // removed when the application was killed.
      return [...flowboards, ...conversations.filter(({ id }) => !boardIds!.has(id)), ...halves].map(
        ({ title }) => title,
      )
    },
  },
  'box on a flowboard': {
    // The label is the id too, because remove filters by id while listBoxes reads labels.
    make: (place, label) =>
      drawBoxes(place, (nodes) => [...nodes, { id: label, position: { x: 0, y: 0 }, data: { label } }]),
    remove: (place, label) => drawBoxes(place, (nodes) => nodes.filter(({ id }) => id !== label)),
    list: listBoxes,
  },
  'box that an agent draws': {
    make: (place, label) => {
      const { projectId, flowboardId } = place
      // Only a label is given here, not an id. The boxes share one board with those drawn above,
      // and are told apart by their names, which begin with the kind.
      return callTool(place, 'flowboard_create_node', { projectId, flowboardId, data: { label } })
    },
    list: listBoxes,
  },
  document: {
    make: ({ ask, projectId }, name) =>
      ask('documents:write', { projectFilesId: projectId, path: `${name}.txt`, content: name }),
    remove: ({ ask, projectId }, name) => ask('documents:delete', { projectFilesId: projectId, path: `${name}.txt` }),
    async list({ ask, projectId: projectFilesId }) {
      const paths = (await ask('documents:list', { projectFilesId })).map(({ path }) => path)
      // The workbook lies among the same project files, and this leaves it out.
      const texts = paths.filter((path) => path.endsWith('.txt'))
      // Lists contents, not paths: “document 4.txt” has to contain “document 4”, so a file that is
      // there but empty or cut short counts as missing.
      const read = async (path: string) => (await ask('documents:read', { projectFilesId, path })).content
      return Promise.all(texts.map(read))
    },
  },
  'row of a workbook': {
    async make(place, value) {
      const { ask, projectId: projectFilesId } = place
      await untilNobodyElse(async () => {
        const { sheets, digest } = await readWorkbook(place)
        // Rows count from 0, so the row count is the next free row: with three rows, the value
        // goes into row 3. Without a workbook there are no sheets, and it goes into row 0.
        const cells = [{ row: sheets[0]?.rowCount ?? 0, column: 0, value }]
        const workbook = { projectFilesId, path: WORKBOOK, sheets: [{ name: 'Rows', cells }] }
        // The digest ties the write to the state in which the row was free. Without it, two
        // writers could choose the same row and one value would be lost.
        await ask('documents:writeSpreadsheet', {
          ...workbook,
          ...(digest !== undefined && { expectedDigest: digest }),
        })
      })
    },
    // Only the first column holds a name, and cells may hold other types than strings.
    list: async (place) =>
      (await readWorkbook(place)).sheets.flatMap(({ rows }) => rows.map(([value]) => String(value))),
  },
  artifact: {
    make: (place, title) => callTool(place, 'artifacts', { action: 'create', title, content: '<p>All is well.</p>' }),
    async remove({ ask, toolUserId: sessionId }, name) {
      const { items } = await ask('artifacts:list', { sessionId })
      // The digest comes from the same listing as the id. If no artifact has this title, taking
      // undefined apart throws, so the removal fails visibly.
      const { id: artifactId, digest: expectedDigest } = items.find(({ title }) => title === name)!
      await ask('artifacts:delete', { sessionId, artifactId, expectedDigest })
    },
    list: async ({ ask, toolUserId: sessionId }) =>
      (await ask('artifacts:list', { sessionId })).items.map(({ title }) => title),
  },
  'delivered file': {
    make: (place, caption) => callTool(place, 'deliver_file', { path: 'watched.txt', caption }),
    // The caption comes back as the file's name, from which the ending has to be taken off to
    // match.
    list: async ({ ask, toolUserId: sessionId }) =>
      (await ask('documents:list', { sessionId })).map(({ name }) => basename(name, '.txt')),
  },
  finding: {
    make(place, caption) {
      const finding = {
        file: 'watched.txt',
        line: 1,
        priority: 'low',
        category: 'bug',
        summary: 'Dull',
        scenario: 'Always.',
      }
      return callTool(place, 'report_findings', { caption, findings: [finding] })
    },
    list: async ({ ask, toolUserId: sessionId }) =>
      (await ask('session:artifactList', { sessionId })).map(({ name }) => basename(name, '.json')),
  },
  monitor: {
    make: (place, pattern) =>
      callTool(place, 'monitor_start', { source: { kind: 'file', path: 'watched.txt' }, pattern }),
    async list({ ask, toolUserId: sessionId }) {
      const monitors = await ask('monitor:list', { sessionId })
      // A monitor that is there but no longer active gets its status added to its name, so it
      // matches nothing and is reported as missing.
      return monitors.map(({ pattern, status }) => (status === 'active' ? pattern : `${pattern} (${status})`))
    },
  },
  'cell of a notebook': {
    make: (place, source) =>
      callTool(place, 'workspace_notebook', { operation: 'append_cell', path: NOTEBOOK, source }),
    async list({ ask, toolUserId: sessionId }) {
      const { content } = await ask('fs:read', { sessionId, path: NOTEBOOK })
      // A cell's source is an array of strings, which have to be joined before they can equal the
      // name.
      return (JSON.parse(content) as { cells: { source: string[] }[] }).cells.map(({ source }) => source.join(''))
    },
  },
  'category of artifacts': {
    make: ({ ask, projectId }, name) => ask('categories:create', { projectId, name }),
    async remove({ ask, projectId }, name) {
      const { categories } = await ask('artifacts:list', { projectId })
      await ask('categories:delete', {
        projectId,
        categoryId: categories.find((category) => category.name === name)!.id,
      })
    },
    list: async ({ ask, projectId }) => (await ask('artifacts:list', { projectId })).categories.map(({ name }) => name),
  },
  automation: {
    // The pattern means midnight on 1 January, so the automation hardly ever comes due during a
    // test. What counts is that it stays in the list.
    make: ({ ask, folder, sessionId }, name) =>
      ask('scheduler:create', {
        name,
        prompt: name,
        cronPattern: '0 0 1 1 *',
        timezone: 'UTC',
        owner: { scope: 'project', id: folder },
        target: { type: 'model-session', id: folder },
        policy: {
          timezone: 'UTC',
          dst: 'run-once',
          misfire: 'skip',
          catchUp: 'none',
          overlap: 'skip',
          concurrency: { maxConcurrent: 1, scope: 'schedule' },
        },
        workspaceRoot: folder,
        approvalSessionId: sessionId,
      }),
    async remove({ ask, sessionId }, name) {
      // Deleting needs the current revision as well as the id, so both are taken from one listing.
      const { scheduleId, revision } = (await ask('scheduler:list', {})).find((automation) => automation.name === name)!
      await ask('scheduler:delete', { scheduleId, expectedRevision: revision, approvalSessionId: sessionId })
    },
    list: async ({ ask }) => (await ask('scheduler:list', {})).map(({ name }) => name),
  },
} satisfies Record<string, Kind>

const ofPerson = {
  secret: {
    make: ({ ask }, name) =>
      ask('vault:upsert', { name, value: name, environments: [], tags: [], agentAllowed: false }),
    async remove({ ask }, name) {
      const { id } = (await ask('vault:list', {})).find((entry) => entry.name === name)!
      await ask('vault:delete', { id })
    },
    async list({ ask }) {
      // Comes before the secrets are revealed, as the person has to be identified by the password.
      await ask('vault:identify', { password: VAULT_PASSWORD, recovery: false })
      const secrets = (await ask('vault:list', {})).map(({ id }) => ask('vault:reveal', { id }))
      // The value equals the name, so comparing values shows that a secret can still be read, not
      // merely that its entry survived. An answer without a value becomes a text that matches no
      // name.
      return (await Promise.all(secrets)).map((secret) => ('value' in secret ? secret.value : 'nobody knows it'))
    },
  },
  workflow: {
    make: ({ ask }, id) =>
      ask('workflow:save', {
        id,
        version: 1,
        name: id,
        profileId: 'session',
        modelId: 'session',
        steps: [{ id: 'look', kind: 'inspect', objective: 'Look', maxIterations: 5 }],
        isNew: true,
      }),
    // Version 1 is the one that make saves; the two have to stay the same.
    remove: ({ ask }, id) => ask('workflow:delete', { id, version: 1 }),
    list: async ({ ask }) => (await ask('workflow:list')).map(({ name }) => name),
  },
  provider: {
    make: ({ ask }, name) =>
      ask('provider:upsert', { type: 'openai-compatible', name, baseUrl: 'http://127.0.0.1:1', apiKey: 'sk-pretend' }),
    async remove({ ask }, name) {
      await ask('provider:delete', { id: (await ask('provider:list')).find((provider) => provider.name === name)!.id })
    },
    // A provider that lost its key is listed under a changed name, and so counts as missing.
    list: async ({ ask }) =>
      (await ask('provider:list')).map(({ name, hasApiKey }) => (hasApiKey ? name : `${name}, without its key`)),
  },
  profile: {
    make: ({ ask }, name) =>
      ask('profile:save', { profile: { name, description: name, scope: 'global', models: [], systemPrompt: name } }),
    async remove({ ask }, name) {
      const { profiles } = await ask('profile:list', {})
      await ask('profile:delete', { path: profiles.find((profile) => profile.name === name)!.path })
    },
    list: async ({ ask }) => (await ask('profile:list', {})).profiles.map(({ name }) => name),
  },
  design: {
    make: ({ ask }, name) => ask('designs:copy', { name }),
    async remove({ ask }, name) {
      const { designs } = await ask('designs:list', {})
      const { id, digest } = designs.find((design) => design.name === name)!
      await ask('designs:delete', { designId: id, expectedDigest: digest })
    },
    list: async ({ ask }) => (await ask('designs:list', {})).designs.map(({ name }) => name),
  },
  'MCP server': {
    make: ({ ask }, name) =>
      ask('mcp:save', {
        servers: [{ name, transport: 'stdio', command: 'nothing', args: [], disabled: true }],
        readNames: [],
      }),
    // Removal is a save too: no servers are given, and the one to be dropped is named in
    // readNames.
    remove: ({ ask }, name) => ask('mcp:save', { servers: [], readNames: [name] }),
    list: async ({ ask }) => (await ask('mcp:list')).map(({ name }) => name),
  },
  'remote machine': {
    make: ({ ask }, name) => ask('remoteHost:save', { id: name, name, host: 'nowhere' }),
    remove: ({ ask }, id) => ask('remoteHost:delete', { id }),
    list: async ({ ask }) => (await ask('remoteHost:list')).map(({ name }) => name),
  },
  folder: {
    make({ ask, folder }, name) {
      const path = join(folder, name)
      // Does not fail if the folder exists already. It is made before the application is told of
      // it.
      mkdirSync(path, { recursive: true })
      return ask('folder:add', { path })
    },
    remove: ({ ask, folder }, name) => ask('folder:remove', { path: join(folder, name) }),
    list: async ({ ask }) => (await ask('folder:list')).folders.map(({ name }) => name),
  },
} satisfies Record<string, Kind>

/**
 * Kept apart from sessionKinds because LastingThings assigns these to the toolUserId session,
 * whatever session they were made from.
 */
export const commonKinds = { ...ofProject, ...ofPerson }

/**
 * Stands below the objects that use it, which works because they read it only inside functions
 * that are called later.
 */
const WORKBOOK = 'Rows.xlsx'
export const NOTEBOOK = 'cells.ipynb'

async function listProjects(ask: Ask) {
  return requireSuccess(await ask('project:list', { organizationId: 'local' })).projects
}

type Boxes = Awaited<ReturnType<typeof readFlowboard>>['diagram']['nodes']

async function readFlowboard({ ask, projectId, flowboardId }: Place) {
  return requireSuccess(await ask('project:flowboardGet', { projectId, flowboardId })).flowboard
}

async function listBoxes(place: Place): Promise<string[]> {
  return (await readFlowboard(place)).diagram.nodes.map(({ data }) => data.label)
}

/**
 * Change may run several times, each time on freshly read boxes, so it should only compute a new
 * list and have no other effect.
 */
function drawBoxes(place: Place, change: (boxes: Boxes) => object[]): Promise<void> {
  const { ask, projectId, flowboardId } = place
  return untilNobodyElse(async () => {
    const { diagram, revision } = await readFlowboard(place)
    const nodes = change(diagram.nodes) as Boxes
    // The revision is that of the diagram just read. The rest of the diagram is sent along
    // unchanged, so that only the nodes differ.
    const saving = { clientMutationId: 'me', baseRevision: revision, diagram: { ...diagram, nodes } }
    requireSuccess(await ask('project:flowboardSave', { projectId, flowboardId, ...saving }))
  })
}

async function readWorkbook({ ask, projectId }: Place) {
  const documents = await ask('documents:list', { projectFilesId: projectId })
  // Before the first row is written there is no file, and this gives an empty state without a
  // digest instead of trying to read it.
  if (!documents.some(({ path }) => path === WORKBOOK)) return { sheets: [], digest: undefined }
  return ask('documents:readSpreadsheet', { projectFilesId: projectId, path: WORKBOOK })
}

/** Several change the same thing, and all but one of them have to look at it again. */
async function untilNobodyElse(change: () => Promise<void>): Promise<void> {
  // Tries again at once and without limit, so change has to read the current state itself; one
  // that kept an old revision would fail forever.
  for (;;) {
    try {
      // The await matters: without it, a rejection would leave the function past the catch, and
      // nothing would be retried.
      return await change()
    } catch (error) {
      // Matches rejected calls as well as refused answers, since requireSuccess writes the whole
      // answer into its message. Any other error goes to the caller.
      if (!/conflict|expectedDigest/.test(String(error))) throw error
    }
  }
}
