/*
 * Gives the gallery three fixed states of the file strip: files attached, files on their way, and
 * failures of an upload and of the recovery.
 */
import type { Gallery } from '../../gallery/gallery.ts'
import { FileStrip } from './FileStrip.tsx'

/**
 * The buttons can be pressed in the gallery, but nothing happens.
 */
const handlers = { onRemove() {}, onCancel() {}, onRetry() {}, onRecover() {} }
/**
 * 14,680,064 of 41,943,040 bytes is exactly 35 %. The examples spread this and override only what
 * differs.
 */
const upload = { sizeBytes: 41_943_040, sentBytes: 14_680_064, error: null, cancelling: false }
/**
 * The second name is long enough to be cut off in its chip.
 */
const attached = [
  { id: 'a', name: 'server.log', sizeBytes: 5_242_880 },
  { id: 'b', name: 'what-the-customer-has-sent-about-the-receipts-of-december.pdf', sizeBytes: 812 },
]

export default {
  title: 'Files of a message',
  examples: {
    Attached: <FileStrip {...handlers} attached={attached} pending={[]} recoveryError={null} />,
    'On their way': (
      <FileStrip
        {...handlers}
        attached={attached.slice(0, 1)}
        pending={[
          { ...upload, clientId: '1', name: 'trace.har' },
          { ...upload, clientId: '2', name: 'backup.zip', cancelling: true },
        ]}
        recoveryError={null}
      />
    ),
    Failed: (
      <FileStrip
        {...handlers}
        attached={[]}
        pending={[{ ...upload, clientId: '1', name: 'trace.har', error: 'Your disk is full.' }]}
        recoveryError="The storage of the browser is damaged."
      />
    ),
  },
} satisfies Gallery
