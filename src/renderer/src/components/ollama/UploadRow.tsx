/*
 * Shows one upload as its name, a TransferBar and the error text, if there is one. The phase
 * drives both the label and the tone of the bar, and isEnded decides whether cancelling is still
 * offered.
 */
import type { UploadProgress } from '@loomdesk/ipc/areas/ollama'
import type { ParseKeys } from 'i18next'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { TransferBar } from './TransferBar.tsx'
import { isEnded } from './transfers.ts'

/**
 * The Record type demands a text for each phase, so a phase added to UploadProgress does not
 * compile until it has one here.
 */
const PHASE_KEYS: Record<UploadProgress['phase'], ParseKeys> = {
  hashing: 'ollama.uploadHashing',
  uploading: 'ollama.uploadSending',
  skipped: 'ollama.uploadSkipped',
  creating: 'ollama.uploadCreating',
  done: 'ollama.uploadDone',
  error: 'ollama.uploadError',
  cancelled: 'ollama.uploadCancelled',
}

/**
 * TransferBar gets the upload spread first and the translated phase after it; in the opposite
 * order the raw phase would be shown.
 */
export function UploadRow({ upload, providerId }: { upload: UploadProgress; providerId: string }) {
  const { t } = useTranslation()
  const { model, phase, error } = upload
  // The next progress tells the real state.
  const cancel = () => void invoke('ollama:cancelUpload', { providerId, model }).catch(() => {})
  return (
    <div>
      <div title={model} className="truncate font-mono">
        {model}
      </div>
      <TransferBar
        {...upload}
        phase={t(PHASE_KEYS[phase])}
        tone={phase === 'error' ? 'error' : phase === 'done' ? 'success' : 'accent'}
        cancelLabel={t('ollama.cancelUpload')}
        onCancel={isEnded(upload) ? undefined : cancel}
      />
      {error && <p className="text-secondary wrap-anywhere text-error">{error}</p>}
    </div>
  )
}
