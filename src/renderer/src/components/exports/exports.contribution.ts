/*
 * Registers a session command that passes the id of its session to exportConversation and leaves
 * the rest to it.
 */
import { FileDown } from 'lucide-react'
import { contribute } from '../../contributions/index.ts'
import { exportConversation } from './exportConversation.ts'

contribute('exports', {
  sessionCommands: {
    exportConversation: {
      label: 'conversationExport.command',
      icon: FileDown,
      isRare: true,
      order: 2,
      run: (_, { id }) => exportConversation(id),
    },
  },
})
