/*
 * Lists a session's downloads, each with its state and the buttons that fit it. The list comes in
 * as a prop and the rows only send requests, so a row changes or goes when a new list arrives.
 */
import type { BrowserDownload } from '@loomdesk/ipc/areas/browser'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { pushToast, tellFailure } from '../../store/index.ts'
import { Button, useAttempt } from '../ui/index.ts'

const texts = { coming: 'browser.downloadComing', here: 'browser.download', broken: 'browser.downloadBroken' } as const

/** The files that the pages of a session bring. */
export function DownloadList({ sessionId, downloads }: { sessionId: string; downloads: readonly BrowserDownload[] }) {
  if (downloads.length === 0) return null
  return (
    // A page may bring any number of them.
    <ul className="max-h-1/3 shrink-0 overflow-y-auto">
      {downloads.map((download) => (
        <DownloadRow key={download.downloadId} sessionId={sessionId} download={download} />
      ))}
    </ul>
  )
}

function DownloadRow({ sessionId, download }: { sessionId: string; download: BrowserDownload }) {
  const { t } = useTranslation()
  // Held per row: both buttons are disabled while a request is on its way, so one download is not
  // kept and dropped at once.
  const { isBusy, attempt } = useAttempt()
  const { downloadId, name, state, percent } = download
  const run = (work: () => Promise<void>) => void attempt(() => tellFailure(work(), t('browser.downloadFailed')))
  // The toast waits for the answer, since the path is known only from it. A failed call skips the
  // toast and goes to `tellFailure`.
  const keep = async () => {
    const { path } = await invoke('browser:keepDownload', { sessionId, downloadId })
    pushToast({ title: t('browser.kept'), description: path })
  }
  // The first button sends `browser:dropDownload` in every state and only its label differs: drop
  // for `here`, cancel for `coming`, forget for `broken`. Keeping is offered only for `here`.
  return (
    <li className="flex items-center gap-2 border-t border-border px-3 py-1">
      <span className="min-w-0 flex-1 truncate" title={name}>
        {t(texts[state], { name })}
      </span>
      {percent !== undefined && <span className="text-muted tabular-nums">{percent}%</span>}
      <Button
        size="sm"
        variant="ghost"
        disabled={isBusy}
        onClick={() => run(() => invoke('browser:dropDownload', { sessionId, downloadId }))}
      >
        {t(state === 'here' ? 'browser.drop' : state === 'coming' ? 'browser.cancel' : 'browser.forget')}
      </Button>
      {state === 'here' && (
        <Button size="sm" variant="secondary" disabled={isBusy} onClick={() => run(keep)}>
          {t('browser.keep')}
        </Button>
      )}
    </li>
  )
}
