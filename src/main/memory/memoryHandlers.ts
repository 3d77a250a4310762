import { memoryChannels, projectMemoryChannels, teamMemoryChannels } from '@loomdesk/ipc/areas/memory'
import { serve } from '../ipc/index.ts'
import type { MemoryEditor } from './memoryEditor.ts'
import type { MemoryFolders } from './memoryFolders.ts'
import type { MemoryProposals } from './memoryProposals.ts'
import { type ProjectNotes, type RememberingSession, toProjectKey } from './projectNotes.ts'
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

export function buildMemoryHandlers({ folders, editor, proposals, notes, sessions, getSession }: Needs) {
  const pathOf = (sessionId: string) => getSession(sessionId).projectPath
  const keyOf = (sessionId: string) => toProjectKey(getSession(sessionId))
  return {
    ...serve(memoryChannels, {
      'memory:list': ({ sessionId }) => editor.listMemories(pathOf(sessionId)),
      'memory:read': ({ sessionId, fileName }) => editor.readMemory(pathOf(sessionId), fileName),
      'memory:write': ({ sessionId, fileName, ...memory }) => editor.writeMemory(pathOf(sessionId), fileName, memory),
      'memory:delete': async ({ sessionId, fileName }) => ({
        ok: await editor.deleteMemoryFile(pathOf(sessionId), fileName),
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
      'projectMemory:list': ({ sessionId }) => notes.list(getSession(sessionId)),
      'projectMemory:create': ({ sessionId, ...content }) => notes.create(getSession(sessionId), content),
      'projectMemory:update': ({ sessionId, id, ...content }) => notes.store.update(keyOf(sessionId), id, content),
      'projectMemory:delete': ({ sessionId, id }) => notes.store.delete(keyOf(sessionId), [id]),
      async 'projectMemory:clear'({ sessionId }) {
        const shown = await notes.list(getSession(sessionId))
        await notes.store.delete(
          keyOf(sessionId),
          shown.map(({ id }) => id),
        )
      },
    }),
  }
}
