/*
 * Registers the terminal with the contribution registry as a side effect of being imported: a
 * session command, a panel tab, a settings card and a text about what ends with a session. The
 * view and the settings card sit behind dynamic imports, so importing this module does not pull
 * them in.
 */
import { SquareTerminal } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import './restoredTerminals.ts'
import { focusTerminal } from './sessionTerminals.ts'

contribute('terminal', {
  commands: {
    terminal: {
      label: 'workspace.terminal',
      icon: SquareTerminal,
      shortcut: 'Mod+Shift+T',
      in: ['session'],
      windowOnly: true,
      when: ({ session }) => session !== null,
      run({ openPanel, now }) {
        openPanel('terminal')
        // The panel is opened first, then the session's active terminal is focused, if it has one.
        // The `!` relies on `when`, which rules out a null session.
        focusTerminal(now().session!.id)
      },
    },
  },
  async endsWithSession({ id: sessionId }) {
    const programs = await invoke('pty:listRunning', { sessionId })
    // With vim and htop running the text names "vim, htop"; with nothing running the result is
    // undefined.
    return programs.length > 0 ? i18n.t('terminal.endToo', { programs: programs.join(', ') }) : undefined
  },
  panelTabs: [
    {
      id: 'terminal',
      label: 'workspace.terminal',
      icon: SquareTerminal,
      windowOnly: true,
      hasOwnCommand: true,
      Panel: lazyPiece(async () => (await import('./TerminalView.tsx')).TerminalView),
    },
  ],
  settings: [
    {
      section: 'general',
      windowOnly: true,
      order: 1,
      Card: lazyPiece(async () => (await import('./TerminalSettings.tsx')).TerminalSettings),
    },
  ],
})
