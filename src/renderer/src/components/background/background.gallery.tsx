/*
 * Shows the settings card in the gallery with canned answers; a changed choice comes back as it
 * was sent.
 */
import type { Gallery } from '../../gallery/gallery.ts'
import { BackgroundSettings } from './BackgroundSettings.tsx'

export default {
  title: 'Without a window',
  examples: { Settings: <BackgroundSettings /> },
  answers: {
    'system:backgroundPrefs': { keepRunningOnClose: true, openAtLogin: false },
    'system:setBackgroundPrefs': (prefs) => prefs,
  },
} satisfies Gallery
