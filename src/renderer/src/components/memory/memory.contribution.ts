/*
 * Registers the memory feature as a side effect of being imported: slash commands, a news row,
 * three settings cards and a toast for memory that was not recalled. The cards are imported
 * dynamically, the row directly.
 */
import { contribute, lazyPiece } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { onEvent } from '../../ipc/index.ts'
import { pushToast } from '../../store/index.ts'
import { ProposalsRow } from './ProposalsRow.tsx'

contribute('memory', {
  slashCommands: {
    recordar: { description: 'composer.commands.remember' },
    olvidar: { description: 'composer.commands.forget' },
    memoria: { description: 'composer.commands.memory' },
  },
  news: {
    'memory-proposals': {
      // A count of 0 is recognized too, and ProposalsRow then draws nothing.
      recognizes: ({ proposedMemories }) => typeof proposedMemories === 'number',
      Row: ProposalsRow,
    },
  },
  settings: [
    {
      section: 'memory',
      windowOnly: true,
      Card: lazyPiece(async () => (await import('./MemorySettingsSection.tsx')).MemorySettingsSection),
    },
    {
      section: 'memory',
      windowOnly: true,
      Card: lazyPiece(async () => (await import('./AgentMemorySection.tsx')).AgentMemorySection),
    },
    {
      section: 'memory',
      windowOnly: true,
      Card: lazyPiece(async () => (await import('./TeamMemorySection.tsx')).TeamMemorySection),
    },
  ],
})

// Outside a component there is no useTranslation, hence i18n itself. The reason becomes part of
// the key, so each one needs a text under memory.notRecalled.
onEvent((event) => {
  if (event.kind !== 'memory-not-recalled') return
  const description = i18n.t(`memory.notRecalled.${event.payload.reason}`)
  pushToast({ title: i18n.t('memory.notRecalled.title'), description })
})
