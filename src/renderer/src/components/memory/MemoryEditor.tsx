/*
 * Shows the memory of one project from a single followed reading and lets each row open into an
 * editor of its own. The editors do not touch the lists: they write to the backend and then call
 * the shared reload, and the lists are drawn again from what it brings. Until the first value is
 * there, a placeholder or the error with a retry stands in its place, and if memory is turned off,
 * one sentence replaces everything. Clearing the notes and saving everything as a file act on the
 * same reading.
 */
import type { MemoryPlace, MemoryProposalSummary } from '@loomdesk/ipc/areas/memory'
import { MEMORY_ENTRY_KINDS } from '@loomdesk/ipc/constants/memory'
import { Plus } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { tellFailure, useStore } from '../../store/index.ts'
import { Button, ConfirmModal, Icon, InlineError, saveFile, Skeleton } from '../ui/index.ts'
import { MemoryFileEditor } from './MemoryFileEditor.tsx'
import { MemoryRow } from './MemoryRow.tsx'
import { NoteEditor } from './NoteEditor.tsx'
import { ProposalEditor } from './ProposalEditor.tsx'
import { followProjectMemory, writeMemoryText } from './projectMemory.ts'

/**
 * Timestamps are in milliseconds, so ages are divided by this.
 */
const DAY_MS = 24 * 60 * 60_000

/** What is remembered of one project: the person's notes by kind, and below them what agents have saved. */
export function MemoryEditor({ place, project }: { place: MemoryPlace; project: string }) {
  const { t } = useTranslation()
  // The initializer runs once per mount, so a later change of the place would go unnoticed here.
  // Whoever renders this has to give it a key made from the place, as the memory card does.
  const [memory] = useState(() => followProjectMemory(place))
  const { value, error } = useStore(memory)
  // All hooks stand above the early returns below, since React needs them in the same order on
  // each render.
  const [isAdding, setAdding] = useState(false)
  const [isClearing, setClearing] = useState(false)
  // An error takes over only while there is no value. Once something has been read, the lists are
  // shown even if an error stands beside them.
  if (!value)
    return error === null ? <Skeleton className="h-24" /> : <InlineError onRetry={memory.reload}>{error}</InlineError>

  const { proposals, notes, files } = value
  const { indexFileName } = files
  // An index without any entries counts as well, since agents can write notes straight into it.
  const hasFiles = files.entries.length > 0 || indexFileName !== undefined
  if (!files.enabled) return <p className="text-pretty text-muted">{t('memory.off')}</p>
  // Hands back the promise of the reload, so an editor that awaits it finishes its save only when
  // the lists are up to date.
  const onChange = () => memory.reload()
  // With a subject, the row reads "subject: text". Without one it is the description, so a
  // proposal described as "Staging" reads just that. An empty description falls back to the phrase
  // for omitted ones, which is why this is not a check for undefined alone.
  const describeProposal = ({ description, subject, text }: MemoryProposalSummary) =>
    subject === undefined ? description || t('memory.omitted') : `${subject}: ${text}`
  const clear = async () => {
    // If this fails, the reload is skipped and the failure goes to the caller, which reports it.
    // The notes then stay on the screen.
    await invoke('projectMemory:clear', place)
    await onChange()
  }
  // The reading has only the names and descriptions of the files, so their texts are fetched
  // first, and the file is offered once all of it is put together. For a project folder "bakery"
  // it is called "bakery-memory.md".
  const save = async () => saveFile(`${project}-memory.md`, await writeMemoryText(place, value), 'text/plain')
  return (
    <>
      {'sessionId' in place && proposals.length > 0 && (
        <div>
          <h3 className="font-medium">{t('memory.proposed')}</h3>
          <p className="text-secondary text-pretty text-muted">{t('memory.proposedHint')}</p>
          <ul className="mt-2">
            {proposals.map((proposal) => (
              <MemoryRow
                key={proposal.id}
                text={describeProposal(proposal)}
                ageDays={countDays(proposal.createdAt)}
                renderEditor={(close) => (
                  <ProposalEditor sessionId={place.sessionId} proposal={proposal} onClose={close} onChange={onChange} />
                )}
              />
            ))}
          </ul>
        </div>
      )}
      <div>
        <h3 className="font-medium">{t('memory.notes')}</h3>
        <p className="text-secondary text-pretty text-muted">{t('memory.notesHint')}</p>
        {MEMORY_ENTRY_KINDS.map((kind) => {
          // The groups follow the order of the constant, not that of the notes. Within a group,
          // the notes keep the order in which they were read.
          const ofKind = notes.filter((note) => note.kind === kind)
          // A kind without notes gets no heading.
          if (ofKind.length === 0) return null
          return (
            <section key={kind} aria-label={t(`memory.kinds.${kind}`)} className="mt-3">
              <h4 className="text-secondary text-muted">{t(`memory.kinds.${kind}`)}</h4>
              <ul>
                {ofKind.map((note) => (
                  <MemoryRow
                    key={note.id}
                    text={note.text}
                    ageDays={countDays(note.updatedAt)}
                    renderEditor={(close) => (
                      <NoteEditor place={place} note={note} onClose={close} onChange={onChange} />
                    )}
                  />
                ))}
              </ul>
            </section>
          )
        })}
        <div className="mt-3">
          {isAdding ? (
            <NoteEditor place={place} onClose={() => setAdding(false)} onChange={onChange} />
          ) : (
            <Button variant="secondary" size="sm" onClick={() => setAdding(true)}>
              <Icon icon={Plus} size="sm" />
              {t('memory.addNote')}
            </Button>
          )}
        </div>
      </div>
      <div>
        <h3 className="font-medium">{t('memory.saved')}</h3>
        <p className="text-secondary text-pretty text-muted">
          {t(hasFiles ? 'memory.savedHint' : 'memory.savedNothing')}
        </p>
        {hasFiles && (
          <ul className="mt-2">
            {indexFileName !== undefined && (
              <MemoryRow
                text={t('memory.index')}
                renderEditor={(close) => (
                  <MemoryFileEditor
                    place={place}
                    fileName={indexFileName}
                    isIndex
                    onClose={close}
                    onChange={onChange}
                  />
                )}
              />
            )}
            {files.entries.map(({ fileName, description, ageDays }) => (
              <MemoryRow
                key={fileName}
                text={description ?? fileName}
                ageDays={ageDays}
                renderEditor={(close) => (
                  <MemoryFileEditor place={place} fileName={fileName} onClose={close} onChange={onChange} />
                )}
              />
            ))}
          </ul>
        )}
        {files.oversized.length > 0 && (
          <p className="mt-2 text-secondary text-pretty text-muted">
            {t('memory.oversized', { files: files.oversized.join(', ') })}
          </p>
        )}
        {files.customDirectory && (
          <p className="mt-2 text-secondary wrap-anywhere text-muted">
            {t('memory.customDirectory', { directory: files.directory })}
          </p>
        )}
        {files.indexTruncated && <InlineError className="mt-2">{t('memory.indexTruncated')}</InlineError>}
      </div>
      {(notes.length > 0 || hasFiles) && (
        <div className="flex gap-2">
          <Button variant="secondary" size="sm" onClick={() => void tellFailure(save(), t('memory.saveFailed'))}>
            {t('memory.saveFile')}
          </Button>
          {notes.length > 0 && (
            <Button variant="ghost" size="sm" onClick={() => setClearing(true)}>
              {t('memory.clear')}
            </Button>
          )}
        </div>
      )}
      <ConfirmModal
        open={isClearing}
        onOpenChange={setClearing}
        title={t('memory.clearTitle')}
        description={t('memory.clearConfirm', { count: notes.length })}
        destructive
        confirmLabel={t('memory.clear')}
        cancelLabel={t('common.cancel')}
        onConfirm={() => void tellFailure(clear(), t('memory.clearFailed'))}
      />
    </>
  )
}

/**
 * Takes milliseconds since the epoch and counts full days, rounded down: 47 hours are 1 day, and
 * 23 hours are 0.
 */
function countDays(since: number): number {
  return Math.floor((Date.now() - since) / DAY_MS)
}
