/*
 * Imports secrets in two steps: choosing a folder yields a preview of the sections found there,
 * and the person then ticks which of them to bring in. The preview's id ties the second step to
 * the first, so the import sends that id and the chosen section ids, not the folder. Errors of the
 * import appear in the card, and success is told by a toast.
 */
import type { SopsPreview } from '@loomdesk/ipc/areas/vault'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { pushToast } from '../../store/index.ts'
import { FolderBrowser } from '../folders/FolderBrowser.tsx'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Button, Checkbox, InlineError, useAttempt } from '../ui/index.ts'
import { changeVault } from './vault.ts'

/** Brings in the secrets of people who have kept them as encrypted notes. */
export function ImportCard() {
  const { t } = useTranslation()
  const [isBrowsing, setBrowsing] = useState(false)
  const [preview, setPreview] = useState<SopsPreview>()
  // The ids that were unticked. Keeping these instead of the ticked ones means that everything
  // found starts out chosen.
  const [left, setLeft] = useState<ReadonlySet<string>>(new Set())
  const { isBusy, error, attempt } = useAttempt()
  // Sections a, b and c with b left out give a and c. Without a preview it is empty.
  const chosen = preview?.sections.filter(({ id }) => !left.has(id)).map(({ id }) => id) ?? []
  const find = async (directory: string) => {
    const found = await invoke('vault:sopsPreview', { directory })
    // Thrown before any state changes, so an earlier preview survives a folder without secrets.
    if (found.sections.length === 0) throw new Error(t('vault.import.none'))
    setPreview(found)
    // Choices made for an earlier preview must not carry over to this one.
    setLeft(new Set())
  }
  const run = () =>
    attempt(async () => {
      // What was found counts for one attempt.
      setPreview(undefined)
      // `preview` and `chosen` are still those of the render in which the button was clicked, so
      // clearing the state above doesn't empty them. If the import fails, the person has to choose
      // the folder again.
      const { imported } = await changeVault(invoke('vault:sopsImport', { previewId: preview!.id, ids: chosen }))
      pushToast({ title: t('vault.import.done', { count: imported }) })
    })
  return (
    <SectionCard title={t('vault.import.title')}>
      <div className="flex flex-col items-start gap-2">
        <p className="text-pretty text-muted">{t('vault.import.hint')}</p>
        {preview?.sections.map(({ id, name, file }) => (
          <Checkbox
            key={id}
            checked={!left.has(id)}
            onCheckedChange={(isChosen) =>
              setLeft(new Set(isChosen ? [...left].filter((other) => other !== id) : [...left, id]))
            }
          >
            <span className="min-w-0 wrap-anywhere">
              {name} <span className="text-muted">{file}</span>
            </span>
          </Checkbox>
        ))}
        {error !== undefined && <InlineError>{error}</InlineError>}
        <div className="flex flex-wrap gap-2">
          {preview && (
            <Button disabled={isBusy || chosen.length === 0} onClick={() => void run()}>
              {t('vault.import.run', { count: chosen.length })}
            </Button>
          )}
          <Button variant="secondary" disabled={isBusy} onClick={() => setBrowsing(true)}>
            {t('vault.import.choose')}
          </Button>
        </div>
      </div>
      <FolderBrowser open={isBrowsing} onOpenChange={setBrowsing} onSelect={find} title={t('vault.import.title')} />
    </SectionCard>
  )
}
