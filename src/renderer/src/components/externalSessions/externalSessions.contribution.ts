/*
 * Describes how three groups of tool calls appear: their icon, the texts for the running and the
 * finished call, and the question asked about it. Tools are matched by name, and all groups take
 * their target from the input through findName.
 */
import { isRecord } from '@loomdesk/engine-shared/browser'
import { SquareTerminal } from 'lucide-react'
import { contribute } from '../../contributions/index.ts'

contribute('externalSessions', {
  tools: {
    outsideImport: {
      names: /^session_import$/,
      icon: SquareTerminal,
      action: 'externalSessions.import',
      question: 'externalSessions.askImport',
      target: findName,
      done: 'externalSessions.imported',
    },
    outsideMessage: {
      names: /^external_session_send$/,
      icon: SquareTerminal,
      action: 'externalSessions.write',
      question: 'externalSessions.askWrite',
      target: findName,
      done: 'externalSessions.written',
    },
    outsideLook: {
      names: /^(?:session_import_sources|external_session_(?:list|read))$/,
      icon: SquareTerminal,
      action: 'externalSessions.look',
      // One pattern covers three tools. Only external_session_read concerns a single conversation;
      // the other two get the question about the whole list.
      question: (tool) => (tool === 'external_session_read' ? 'externalSessions.askRead' : 'externalSessions.askList'),
      target: findName,
      done: 'externalSessions.looked',
    },
  },
})

/** The title of the conversation, or the file that holds it. */
function findName(input: unknown): string | undefined {
  if (!isRecord(input)) return undefined
  // The first string wins, so { session: 3, path: 'a.jsonl' } gives 'a.jsonl'.
  return [input.session, input.conversation, input.path].find((name): name is string => typeof name === 'string')
}
