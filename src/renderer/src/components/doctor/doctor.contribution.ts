/*
 * Registers the command that opens the set-up check, and two cards for the settings, whose
 * components are imported lazily.
 */
import { Stethoscope } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('doctor', {
  commands: {
    doctor: {
      label: 'doctor.command',
      icon: Stethoscope,
      windowOnly: true,
      // This has to be the section of the `DoctorSection` card below, or the command leads to a
      // page without it.
      run: ({ openView }) => openView('settings', { section: 'advanced' }),
    },
  },
  settings: [
    {
      section: 'advanced',
      order: -2,
      windowOnly: true,
      Card: lazyPiece(async () => (await import('./DoctorSection.tsx')).DoctorSection),
    },
    {
      section: 'instructions',
      order: -1,
      windowOnly: true,
      Card: lazyPiece(async () => (await import('./SafeModeNotice.tsx')).SafeModeNotice),
    },
  ],
})
