/*
 * Registers the `profiles` command, which opens the settings at the section of that name, and two
 * cards for this section, each behind a dynamic import, so that registering alone does not load
 * them.
 */
import { Users } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('profiles', {
  commands: {
    profiles: {
      label: 'profiles.title',
      icon: Users,
      windowOnly: true,
      run: ({ openView }) => openView('settings', { section: 'profiles' }),
    },
  },
  settings: [
    {
      section: 'profiles',
      windowOnly: true,
      Card: lazyPiece(async () => (await import('./ProfilesSection.tsx')).ProfilesSection),
    },
    {
      section: 'profiles',
      windowOnly: true,
      Card: lazyPiece(async () => (await import('./ProfileDefaults.tsx')).ProfileDefaults),
    },
  ],
})
