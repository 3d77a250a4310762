/*
 * Connects the memory channels to the parts that do the work: files to the editor, proposals and
 * session status to their own services, notes to the project's store. File and note requests name
 * a place, which is either a session or a project, and it is resolved before the call is passed
 * on. Team requests come with a session and use its project path. The overview of the team's
 * memory is null when no team directory resolves for that project.
 */
import { memoryChannels, type MemoryPlace, projectMemoryChannels, teamMemoryChannels } from '@loomdesk/ipc/areas/memory'
import { serve } from '../ipc/index.ts'
import type { MemoryEditor } from './memoryEditor.ts'
import type { MemoryFolders } from './memoryFolders.ts'
import type { MemoryProposals } from './memoryProposals.ts'
import { type ProjectNotes, type ProjectSession, type RememberingSession, toProjectKey } from './projectNotes.ts'
import type { SessionMemories } from './sessionMemories.ts'
import { teamMemoryOverview, teamMemoryPerson, teamMemoryTopic } from './teamMemoryStore.ts'

interface Needs {
  folders: MemoryFolders
  editor: MemoryEditor
  proposals: MemoryProposals
  notes: ProjectNotes
  sessions: SessionMemories
  getSession: (sessionId: string) => RememberingSession
}

/**
 * Builds one object from three groups of handlers. Each handler looks up its session when it is
 * called, not when the object is built, so sessions opened later are found too.
 */
export function buildMemoryHandlers({ folders, editor, proposals, notes, sessions, getSession }: Needs) {
  const pathOf = (sessionId: string) => getSession(sessionId).projectPath
  // A place with a sessionId is exchanged for its session; any other already describes a project
  // and is used as it stands.
  const find = (place: MemoryPlace): ProjectSession => ('sessionId' in place ? getSession(place.sessionId) : place)
  return {
    ...serve(memoryChannels, {
      'memory:list': (place) => editor.listMemories(find(place).projectPath),
      'memory:read': ({ fileName, ...place }) => editor.readMemory(find(place).projectPath, fileName),
      'memory:write': ({ fileName, description, text, seen, ...place }) =>
        editor.writeMemory(find(place).projectPath, fileName, { description, text }, seen),
      'memory:delete': async ({ fileName, ...place }) => ({
        ok: await editor.deleteMemoryFile(find(place).projectPath, fileName),
      }),
      'memory:proposals': ({ sessionId }) => proposals.list(sessionId),
      'memory:acceptProposal': ({ sessionId, id, ...answer }) => proposals.accept(sessionId, id, answer),
      'memory:rejectProposal': ({ sessionId, id }) => proposals.reject(sessionId, id),
      'memory:status': ({ sessionId, load }) => sessions.readStatus(sessionId, load),
    }),
    ...serve(teamMemoryChannels, {
      'teamMemory:overview': async ({ sessionId }) =>
        folders.resolveTeamDir(pathOf(sessionId)) ? teamMemoryOverview(pathOf(sessionId)) : null,
      'teamMemory:topic': ({ sessionId, topic }) => teamMemoryTopic(pathOf(sessionId), topic),
      'teamMemory:person': ({ sessionId, subject }) => teamMemoryPerson(pathOf(sessionId), subject),
    }),
    ...serve(projectMemoryChannels, {
      'projectMemory:list': (place) => notes.list(find(place)),
      'projectMemory:create': ({ kind, text, sourceMessageId, ...place }) =>
        notes.create(find(place), { kind, text }, sourceMessageId),
      'projectMemory:update': ({ id, kind, text, ...place }) =>
        notes.store.update(toProjectKey(find(place)), id, { kind, text }),
      'projectMemory:delete': ({ id, ...place }) => notes.store.delete(toProjectKey(find(place)), [id]),
      // Deletes by the ids that the list gives for this place, not everything under the project's
      // key. A note that is added after the list was read is not among them.
      async 'projectMemory:clear'(place) {
        const project = find(place)
        const shown = await notes.list(project)
        await notes.store.delete(
          toProjectKey(project),
          shown.map(({ id }) => id),
        )
      },
    }),
  }
}
