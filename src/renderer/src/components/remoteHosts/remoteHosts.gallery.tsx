/*
 * Shows the settings card in the gallery with canned answers: one machine with a folder, one with
 * a long name and no folder, and a test that finds no tmux.
 */
import type { Gallery } from '../../gallery/gallery.ts'
import { RemoteHostSettings } from './RemoteHostSettings.tsx'

export default {
  title: 'Machines besides this one',
  examples: { Settings: <RemoteHostSettings /> },
  answers: {
    'remoteHost:list': [
      { id: '1', name: 'Build server', host: 'ana@build.example.com', remoteCwd: '~/projects' },
      { id: '2', name: 'The machine below the desk in the corner', host: 'desk' },
    ],
    'remoteHost:test': { ok: false, hasTmux: false, result: 'noTmux', message: '' },
  },
} satisfies Gallery
