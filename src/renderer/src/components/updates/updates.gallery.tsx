/*
 * Shows the update line and the settings card as gallery examples, with made-up statuses and
 * answers in place of a real update.
 */
import type { UpdateStatus } from '@loomdesk/ipc/areas/system'
import type { Gallery } from '../../gallery/gallery.ts'
import { UpdateLine } from './UpdateChip.tsx'
import { UpdateSettings } from './UpdateSettings.tsx'

const found: UpdateStatus = {
  state: 'available',
  current: '0.1.0',
  latest: '0.2.0',
  updateAvailable: true,
  feedUrl: 'https://releases.example.com',
}

/**
 * The states in which the line draws something. They differ from one another, which lets `state`
 * serve as the key below.
 */
const states: UpdateStatus[] = [
  found,
  { ...found, state: 'downloading', percent: 42 },
  { ...found, state: 'downloaded' },
]

/**
 * The two answers differ on purpose: the card starts idle and without a sentence, and a press on
 * its button leads to the error.
 */
export default {
  title: 'A new version of the application',
  examples: {
    'Above the account': (
      <div className="grid max-w-66 gap-4 bg-sunken pb-2">
        {states.map((status) => (
          <UpdateLine key={status.state} status={status} />
        ))}
      </div>
    ),
    Settings: <UpdateSettings />,
  },
  answers: {
    'system:updateStatus': { ...found, state: 'idle', latest: null, updateAvailable: false },
    'system:checkUpdate': { ...found, state: 'error', error: 'The release feed cannot be reached.' },
  },
} satisfies Gallery
