/*
 * Registers a command that opens the dictation settings, so the provider can be changed without a
 * failed recording first.
 */
import { Mic } from 'lucide-react'
import { contribute } from '../../contributions/index.ts'
import { DictationSettingsDialog } from './DictationSettingsDialog.tsx'

contribute('dictation', {
  commands: {
    dictation: {
      label: 'dictation.command',
      icon: Mic,
      asks: true,
      run: ({ openDialog }) => openDialog(DictationSettingsDialog, {}),
    },
  },
})
