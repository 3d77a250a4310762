/*
 * Registers the session commands that branch off, continue, hand over, detach or relabel a
 * session. Forking and handing over ask the main side for a new session and open it by the id that
 * comes back. Continuing elsewhere only opens the new session view with the place and id of the
 * old one.
 */
import { ArrowRightLeft, FolderOutput, GitFork, Tag, Unlink } from 'lucide-react'
import { contribute } from '../../contributions/index.ts'
import { invoke } from '../../ipc/index.ts'
import { isActive } from '../sessions/index.ts'

contribute('continuations', {
  sessionCommands: {
    forkSession: {
      label: 'continuation.fork',
      icon: GitFork,
      order: 2,
      permission: 'project:launch',
      // The new session is opened only after the answer, because its id comes from there. If the
      // call fails, the person stays where they are.
      async run({ openSession }, { id: sessionId }) {
        openSession((await invoke('session:fork', { sessionId })).id)
      },
    },
    continueSession: {
      label: 'continuation.elsewhere',
      icon: FolderOutput,
      order: 2,
      asks: true,
      permission: 'project:launch',
      // Not offered while the session is active.
      when: (_, { state }) => !isActive(state),
      run: ({ openNewSession }, { id, projectPath, projectId }) => openNewSession(projectPath, projectId, id),
    },
    handOffSession: {
      label: 'continuation.handOff',
      icon: ArrowRightLeft,
      order: 2,
      permission: 'project:launch',
      async run({ openSession }, { id: sessionId }) {
        openSession((await invoke('session:handOff', { sessionId })).id)
      },
    },
    detachSession: {
      label: 'continuation.detach',
      icon: Unlink,
      order: 2,
      // Depends on the handoff alone: a session that is linked only by its marks or its parent
      // does not get this command.
      when: (_, { handoff }) => handoff !== undefined,
      run: (_, { id: sessionId }) => invoke('session:detachHandoff', { sessionId }),
    },
    changeRole: {
      label: 'continuation.toPlan',
      icon: Tag,
      isRare: true,
      order: 2,
      // Sessions with any role other than these two are left out, so the switch below cannot
      // overwrite such a role.
      when: (_, { role }) => role === 'chat' || role === 'plan',
      on: { when: (_, { role }) => role === 'plan', label: 'continuation.toChat' },
      // Goes back and forth between two roles: "plan" becomes "chat", and "chat" becomes "plan".
      // The label under `on` matches the first case.
      run: (_, { id: sessionId, role }) =>
        invoke('session:setRole', { sessionId, role: role === 'plan' ? 'chat' : 'plan' }),
    },
  },
})
