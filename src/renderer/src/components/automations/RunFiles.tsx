/*
 * Lists the files that one run has left, lets the person preview or save each, and lets them set a
 * status on its findings. The list is read through invoke on mount and held in state; opening a
 * file fetches its content separately, by artifactId. All three requests go through the same
 * attempt, so they share one error line above the list. A changed finding goes to the main process
 * first, and the deliverable that comes back replaces the old one in the list.
 */
import type { AutomationDeliverable, AutomationFinding, AutomationRun } from '@loomdesk/ipc/areas/scheduler'
import { useEffect, useEffectEvent, useState } from 'react'
import { formatBytes } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { decodeBase64 } from '../ui/base64.ts'
import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'
import { Button, InlineError, Modal, saveFile, Select, Skeleton, useAttempt } from '../ui/index.ts'
import { buildSandboxedHtmlDocument } from './sandboxedHtml.ts'

interface Preview {
  name: string
  /**
   * Holds the finished document from buildSandboxedHtmlDocument, not the raw text of the file,
   * because the iframe takes it as srcDoc unchanged.
   */
  html: string
}

/** The files that a run has left. */
export function RunFiles({ scheduleId, runId }: Pick<AutomationRun, 'runId' | 'scheduleId'>) {
  const { t } = useTranslation()
  // Undefined means not read yet and shows the skeleton, unless there is an error. An empty array
  // means the run has left nothing and shows a sentence instead.
  const [files, setFiles] = useState<readonly AutomationDeliverable[]>()
  const [preview, setPreview] = useState<Preview>()
  const { error, attempt } = useAttempt()
  // An effect event sees the current scheduleId and runId without being a dependency. The effect
  // below therefore runs on mount only, and showing another run takes a new mount, for instance
  // through a key.
  const read = useEffectEvent(() =>
    attempt(async () => setFiles(await invoke('scheduler:deliverables', { scheduleId, runId }))),
  )
  useEffect(() => {
    void read()
  }, [])

  const open = ({ artifactId, mimeType }: AutomationDeliverable, isPreviewed: boolean) =>
    attempt(async () => {
      const file = await invoke('scheduler:openDeliverable', { scheduleId, runId, artifactId })
      // The answer carries either text or base64. Only text can be previewed: an HTML file that
      // arrives as base64 is saved even when a preview was asked for.
      if (isPreviewed && 'text' in file) setPreview({ name: file.name, html: buildSandboxedHtmlDocument(file.text) })
      else await saveFile(file.name, 'text' in file ? file.text : decodeBase64(file.base64), mimeType)
    })
  const judge = ({ artifactId }: AutomationDeliverable, { file, line, summary }: AutomationFinding, status: string) =>
    attempt(async () => {
      // A finding has no id of its own here, so file, line and summary go along to tell which one
      // is meant. The same three make up its React key.
      const finding = { scheduleId, runId, artifactId, file, line, summary, status }
      const changed = await invoke('scheduler:updateFinding', finding)
      // Only the entry with this artifactId is exchanged; the others keep their identity and
      // order.
      setFiles((known) => known?.map((other) => (other.artifactId === artifactId ? changed : other)))
    })

  return (
    <div className="ml-6 flex flex-col gap-2 pt-1">
      {error && <InlineError>{error}</InlineError>}
      {!files && !error && <Skeleton className="h-7" />}
      {files?.length === 0 && <p className="text-muted">{t('automations.results.noDeliverables')}</p>}
      {files?.map((file) => (
        <div key={file.artifactId}>
          <div className="flex items-center gap-2">
            <span className="min-w-0 truncate">{showHiddenCharacters(file.name)}</span>
            <span className="mr-auto shrink-0 text-secondary text-muted">{formatBytes(file.sizeBytes)}</span>
            {file.mimeType === 'text/html' && (
              <Button size="sm" variant="ghost" onClick={() => void open(file, true)}>
                {t('automations.results.look')}
              </Button>
            )}
            <Button size="sm" variant="ghost" onClick={() => void open(file, false)}>
              {t('automations.results.open')}
            </Button>
          </div>
          {file.findings?.map((finding) => (
            <Finding
              key={`${finding.file}:${finding.line}:${finding.summary}`}
              finding={finding}
              onChange={(status) => void judge(file, finding, status)}
            />
          ))}
        </div>
      ))}
      {preview && (
        <Modal open onOpenChange={() => setPreview(undefined)} title={preview.name} className="h-[80dvh] max-w-240">
          <iframe title={preview.name} sandbox="" srcDoc={preview.html} className="size-full border-0 bg-[white]" />
        </Modal>
      )}
    </div>
  )
}

const FINDING_STATUSES = ['open', 'resolved', 'dismissed'] as const

function Finding({ finding, onChange }: { finding: AutomationFinding; onChange(status: string): void }) {
  const { t } = useTranslation()
  const { file, line, summary, status } = finding
  const known = FINDING_STATUSES.map((value) => ({ value, label: t(`automations.results.findings.${value}`) }))
  // A status outside the three is added as a fourth option under its raw name, so that the select
  // can show the current value. With "open" the list stays at three; with "deferred" it would have
  // four.
  const options = known.some(({ value }) => value === status) ? known : [...known, { value: status, label: status }]
  return (
    <div className="flex items-start gap-2 py-1">
      <p className="min-w-0 flex-1 text-pretty wrap-anywhere">
        {showHiddenCharacters(summary)}
        <span className="block font-mono text-code text-muted">
          {showHiddenCharacters(file)}:{line}
        </span>
      </p>
      <Select
        aria-label={t('automations.results.findingStatus', { summary })}
        options={options}
        value={status}
        onChange={({ target }) => onChange(target.value)}
      />
    </div>
  )
}
