/*
 * Ties the boards of projects to the windows, to the tools of agents and to the sessions behind
 * the boards. One store lies beneath one set of board sessions, and handlers, tools and startup
 * share both, so they work on the same state. A handler that takes a project id requires access to
 * that project before it touches a board, and the list is read anew after a board is created,
 * renamed or deleted. Titles flow the other way: session events are compared with a map of the
 * last seen titles, and only a new one reaches the boards. The caller runs start once and dispose
 * at the end.
 */
import { flowboardChannels } from '@loomdesk/ipc/areas/flowboard'
import { serve } from '../ipc/index.ts'
import { describeRefusal, type openProjects } from '../projects/index.ts'
import type { World } from '../world/index.ts'
import { AgentBoards } from './agentBoards.ts'
import { FlowboardAccess } from './flowboardAccess.ts'
import { FlowboardSessions } from './flowboardSessions.ts'
import { FlowboardRevisionConflictError, FlowboardStore } from './flowboardStore.ts'
import { createFlowboardTools } from './flowboardTools.ts'
import { readDiagramFile } from './readDiagramFile.ts'

interface Needs extends World {
  projects: Pick<ReturnType<typeof openProjects>, 'access' | 'mirror' | 'service'>
}

/**
 * The literal types let a caller tell this answer from a successful one by its ok field.
 */
const NOT_FOUND = { ok: false, error: 'not_found' } as const

/** Opens the boards of projects, on which people and agents draw together. */
export function openFlowboards(needs: Needs) {
  const { broadcast, folders, log, onEvent, projects, sessions } = needs
  const store = new FlowboardStore(needs)
  const boards = new FlowboardSessions({ ...needs, store })
  const access = new FlowboardAccess(needs)
  const answerList = async (projectId: string) => ({ ok: true as const, ...(await boards.list(projectId)) })

  /** Finds the folder where the agents of a project's boards work. */
  const findFolder = async (projectId: string) => {
    const answer = await projects.service.get(projectId)
    // A refused project comes back as an answer, but a project without a folder throws. So
    // repoPath is set wherever a caller has seen ok, and the exclamation marks further down rely
    // on that.
    if (answer.ok && !answer.project.repoPath) {
      throw new Error(`Project ${projectId} has no folder, in which the agent of a board could work.`)
    }
    return answer
  }
  /** No session lives in a folder that the sidebar does not show. */
  const showFolder = async (folderPath: string) => {
    // The folder enters the list before the event goes out, so an interface that reads the list on
    // hearing it finds the folder there.
    await folders.show(folderPath)
    broadcast({ kind: 'folders-updated', payload: { folderPath } })
    return folderPath
  }
  const ensureConversations = async (projectId: string) => {
    try {
      await boards.ensureConversations(projectId, async () => {
        const answer = await findFolder(projectId)
        // Undefined passes a refusal on to the boards without an error. A project without a folder
        // throws instead and ends in the catch below, so its list is still answered.
        if (!answer.ok) return undefined
        return { projectPath: await showFolder(answer.project.repoPath!), environmentId: 'local' }
      })
    } catch (error) {
      // People still see the board, and the next look at the list tries again.
      log.warn({ err: error, projectId }, 'A flowboard has no conversation yet')
    }
  }

  const agentNeeds = {
    sessions,
    boards,
    requireAccess: (projectId: string) => access.require(projectId),
    async openFolder(projectId: string) {
      const answer = await findFolder(projectId)
      // Tools get a refusal as a thrown error, while the create handler returns the same refusal
      // as its answer.
      if (!answer.ok) throw describeRefusal(answer.error, projectId, 'Flowboard')
      return showFolder(answer.project.repoPath!)
    },
    findProjectTitle: (projectId: string) => projects.mirror.findCopy(projectId)?.title,
  }

  /** Sessions change all the time, and their titles hardly ever. */
  const titles = new Map<string, string>()
  const leave = onEvent((event) => {
    if (event.kind !== 'session-state' || event.payload.role !== 'flowboard') return
    const { sessionId, payload } = event
    // Only a changed title goes on: the titles A, A, B for one session lead to two calls of
    // followTitle. A closed session is passed over before its title is noted.
    if (payload.state === 'closed' || titles.get(sessionId) === payload.title) return
    // Noted before the boards start their work, so a further event with the same title starts
    // nothing while the first is still under way. The key is a session id, which also serves as
    // the id of the board in start.
    titles.set(sessionId, payload.title)
    boards.followTitle(sessionId).catch((error: unknown) => {
      log.error({ err: error, sessionId }, 'A flowboard could not take the title of its conversation')
    })
  })

  const channels = serve(flowboardChannels, {
    async 'project:flowboardList'({ projectId }) {
      await access.require(projectId)
      // Runs before the list is read, so the answer can already include what it added. It catches
      // its own errors and cannot make the list fail.
      await ensureConversations(projectId)
      return answerList(projectId)
    },
    async 'project:flowboardGet'({ projectId, flowboardId }) {
      await access.require(projectId)
      const flowboard = await boards.get(projectId, flowboardId)
      return flowboard ? { ok: true as const, flowboard } : NOT_FOUND
    },
    async 'project:flowboardRevisions'({ projectId, flowboardId }) {
      await access.require(projectId)
      return store.getRevisions(projectId, flowboardId)
    },
    async 'project:flowboardCreate'({ projectId, environmentId, title, request }) {
      // Creating and deleting wait for the sessions to be ready, while reading, saving and
      // renaming do not.
      await sessions.startup.waitUntilReady()
      await access.require(projectId)
      const answer = await findFolder(projectId)
      if (!answer.ok) return answer
      const projectPath = await showFolder(answer.project.repoPath!)
      const flowboard = await boards.create({ projectId, title, summary: request, projectPath, environmentId })
      // The list is read after the creation. Its ok field comes along with the spread, and the new
      // board is added beside it.
      return { ...(await answerList(projectId)), flowboard }
    },
    async 'project:flowboardSave'({ projectId, flowboardId, clientMutationId, baseRevision, diagram }) {
      await access.require(projectId)
      // The revision on which the person's drawing is based goes along as the expected one,
      // because the diagram replaces the stored one as a whole instead of being merged.
      const change = { source: 'user', expectedRevision: baseRevision, clientMutationId } as const
      try {
        const saved = await boards.change(projectId, flowboardId, change, () => ({ diagram, result: undefined }))
        return saved ? { ok: true as const, flowboard: saved.flowboard } : NOT_FOUND
      } catch (error) {
        // A conflict is an expected outcome, which the window receives as an answer. Other errors
        // are thrown on.
        if (!(error instanceof FlowboardRevisionConflictError)) throw error
        return { ok: false as const, error: 'conflict' as const }
      }
    },
    'project:flowboardCheckFile': async ({ text }) => readDiagramFile(text),
    async 'project:flowboardRename'({ projectId, flowboardId, title }) {
      await access.require(projectId)
      const renamed = await boards.rename(projectId, flowboardId, title)
      return renamed ? answerList(projectId) : NOT_FOUND
    },
    async 'project:flowboardDelete'({ projectId, flowboardId }) {
      await sessions.startup.waitUntilReady()
      await access.require(projectId)
      // The result is not looked at, so unlike renaming, this handler has no not_found answer of
      // its own.
      await boards.delete(projectId, flowboardId)
      return answerList(projectId)
    },
  })
  return {
    channels,
    sessionModule: {
      ...boards.createSessionModule(),
      // Stands after the spread, so it wins over a field of the same name. Each call builds its
      // own AgentBoards, bound to the one session it is given.
      tools: (sessionId: string) => createFlowboardTools(new AgentBoards(agentNeeds, sessionId)),
    },
    projectRemoval: { name: 'flowboards', remove: (projectId: string) => store.removeProject(projectId) },
    async start() {
      await sessions.startup.waitUntilReady()
      await boards.finishEarlierDeletions()
      // Tells the boards which titles have already arrived through an event since the listener
      // began. It comes last, once the earlier deletions are finished.
      await boards.adoptTitles((flowboardId) => titles.has(flowboardId))
    },
    dispose: leave,
  }
}
