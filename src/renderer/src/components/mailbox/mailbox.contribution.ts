/*
 * Registers the command that opens the dialog for sending, and the composer line for received
 * messages, whose code is loaded through a dynamic import while the dialog's is imported directly.
 */
import { Send } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'
import { SendMessageDialog } from './SendMessageDialog.tsx'

contribute('mailbox', {
  sessionCommands: {
    sendToSession: {
      label: 'mailbox.command',
      icon: Send,
      isRare: true,
      order: 2,
      asks: true,
      run: ({ openDialog }, session) => openDialog(SendMessageDialog, { session }),
    },
  },
  composerLines: [{ order: 2, Line: lazyPiece(async () => (await import('./MailboxLine.tsx')).MailboxLine) }],
})
