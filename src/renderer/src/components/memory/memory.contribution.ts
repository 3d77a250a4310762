import { contribute, lazyPiece } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { onEvent } from '../../ipc/index.ts'
import { pushToast } from '../../store/index.ts'

contribute('memory', {
  slashCommands: {
    recordar: { description: 'composer.commands.remember' },
    olvidar: { description: 'composer.commands.forget' },
    memoria: { description: 'composer.commands.memory' },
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

onEvent((event) => {
  if (event.kind !== 'memory-not-recalled') return
  const description = i18n.t(`memory.notRecalled.${event.payload.reason}`)
  pushToast({ title: i18n.t('memory.notRecalled.title'), description })
})
