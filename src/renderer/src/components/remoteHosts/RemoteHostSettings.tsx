/*
 * Shows the remote machines in the settings and lets a person add, test and remove them. The list
 * lives in one shared reading outside the components, filled by `remoteHost:list`. Saving and
 * deleting both answer with the whole new list, which `publish` puts into that reading, so that
 * every component using it draws the new state without reading again. The fields of a new machine
 * live in a draft rather than in the form, which lets the card see on its first render whether
 * something was left unfinished. Tests keep their state per row and per form and leave the list
 * alone.
 */
import type { RemoteHost, RemoteHostTest } from '@loomdesk/ipc/areas/remoteHost'
import { Plus, Trash2 } from 'lucide-react'
import { type FormEvent, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { SharedReading, tellFailure, useDraft, useStore } from '../../store/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import {
  Button,
  ConfirmModal,
  Field,
  Icon,
  IconButton,
  InlineError,
  Input,
  takeFocus,
  useAttempt,
} from '../ui/index.ts'

/**
 * One reading for the whole module: the card draws from it and `publish` writes to it, so both
 * must use this same object.
 */
const reading = new SharedReading<readonly RemoteHost[]>({ read: () => invoke('remoteHost:list') })

/** The machines on which background jobs can run besides this one. */
export function RemoteHostSettings() {
  const { t } = useTranslation()
  // There is no value until the first read has answered, hence the empty list. An error is drawn
  // above the rows and does not hide them or the button for adding.
  const { value: hosts = [], error } = useStore(reading)
  const { value: written } = useNewHostDraft()
  // Compares by identity with the shared `empty` object: any written draft is a new object, so the
  // form opens again with what was typed before. Only the first render looks at this; afterwards
  // the buttons decide.
  const [isAdding, setAdding] = useState(written !== empty)
  // The machine whose removal is being asked about; the dialog exists only while this is set, and
  // the delete call takes its id from here.
  const [removed, setRemoved] = useState<RemoteHost>()
  return (
    <SectionCard title={t('remoteHosts.title')}>
      <p className="text-secondary text-pretty text-muted">{t('remoteHosts.hint')}</p>
      {error !== null && <InlineError onRetry={reading.reload}>{error}</InlineError>}
      {hosts.map((host) => (
        <HostRow key={host.id} host={host} onRemove={() => setRemoved(host)} />
      ))}
      {isAdding ? (
        <NewHost onClose={() => setAdding(false)} />
      ) : (
        <div>
          <Button variant="secondary" size="sm" onClick={() => setAdding(true)}>
            <Icon icon={Plus} size="sm" />
            {t('remoteHosts.add')}
          </Button>
        </div>
      )}
      {removed && (
        <ConfirmModal
          open
          destructive
          onOpenChange={() => setRemoved(undefined)}
          title={t('remoteHosts.removeTitle', { name: removed.name })}
          description={t('remoteHosts.removeHint')}
          confirmLabel={t('remoteHosts.removeConfirm')}
          cancelLabel={t('common.cancel')}
          onConfirm={() =>
            void tellFailure(publish(invoke('remoteHost:delete', { id: removed.id })), t('remoteHosts.failed'))
          }
        />
      )}
    </SectionCard>
  )
}

function HostRow({ host, onRemove }: { host: RemoteHost; onRemove(): void }) {
  const { t } = useTranslation()
  const { name, remoteCwd } = host
  // Each row has its own test state, so several machines can be tested at once and each result
  // stays under its machine. Only the address is sent, not the folder.
  const test = useHostTest()
  return (
    <div className="flex flex-col gap-1">
      <div className="flex items-center gap-2">
        <div className="min-w-0 flex-1">
          <div className="truncate font-medium">{name}</div>
          <div className="truncate font-mono text-code text-muted">
            {[host.host, remoteCwd].filter(Boolean).join(' · ')}
          </div>
        </div>
        <Button
          variant="secondary"
          aria-label={test.isRunning ? undefined : t('remoteHosts.testOf', { name })}
          disabled={test.isRunning}
          onClick={() => void test.run(host.host)}
        >
          {test.isRunning ? t('remoteHosts.testing') : t('remoteHosts.test')}
        </Button>
        <IconButton icon={Trash2} label={t('remoteHosts.remove', { name })} onClick={onRemove} />
      </div>
      <TestResult result={test.result} />
    </div>
  )
}

/**
 * Must stay a single object at module level, because the card tells an untouched draft from a
 * written one by comparing with it. A fresh object per render would make every draft look written.
 */
const empty = { name: '', host: '', remoteCwd: '' }
/**
 * The card and the form go through this one hook, so that they share the same key and the same
 * starting value.
 */
const useNewHostDraft = () => useDraft('new remote host', empty)

function NewHost({ onClose }: { onClose(): void }) {
  const { t } = useTranslation()
  const { value: fields, write, end } = useNewHostDraft()
  // Used for both cancelling and a successful save. The draft has to end as well as the form, or
  // the old fields would be there when the form opens next.
  const close = () => {
    end()
    onClose()
  }
  const test = useHostTest()
  const { isBusy, attempt } = useAttempt()
  // The draft keeps the text as typed, spaces included; trimming happens here, so that the
  // disabled checks, the test and the save all work with the same address.
  const host = fields.host.trim()
  // Merges one changed field into the others, since `write` takes the whole draft.
  const set = (change: Partial<typeof empty>) => write({ ...fields, ...change })
  const add = async (event: FormEvent) => {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault()
    const remoteCwd = fields.remoteCwd.trim()
    // The id is the current time in milliseconds as text, taken once per submit. Spreading an
    // empty string adds nothing, so a blank folder leaves `remoteCwd` out altogether instead of
    // saving it as "".
    const saved = { id: String(Date.now()), name: fields.name.trim(), host, ...(remoteCwd && { remoteCwd }) }
    // Closing comes after the answer has been published. If the call fails, neither happens, and
    // the form stays open with its draft for another try.
    const save = async () => {
      await publish(invoke('remoteHost:save', saved))
      close()
    }
    // `attempt` surrounds the whole save including the report of a failure, and its `isBusy` keeps
    // the Save button disabled meanwhile.
    await attempt(() => tellFailure(save(), t('remoteHosts.failed')))
  }
  return (
    <form onSubmit={(event) => void add(event)} className="flex flex-col gap-3">
      <div className="grid gap-3 @md:grid-cols-3">
        <Field label={t('remoteHosts.name')}>
          <Input
            ref={takeFocus}
            value={fields.name}
            placeholder={t('remoteHosts.namePlaceholder')}
            onChange={(event) => set({ name: event.target.value })}
          />
        </Field>
        <Field label={t('remoteHosts.host')}>
          <Input
            value={fields.host}
            placeholder={t('remoteHosts.hostPlaceholder')}
            spellCheck={false}
            autoCapitalize="off"
            onChange={(event) => set({ host: event.target.value })}
          />
        </Field>
        <Field label={t('remoteHosts.folder')}>
          <Input
            value={fields.remoteCwd}
            placeholder={t('remoteHosts.folderPlaceholder')}
            spellCheck={false}
            autoCapitalize="off"
            onChange={(event) => set({ remoteCwd: event.target.value })}
          />
        </Field>
      </div>
      <div className="flex flex-wrap items-center gap-2">
        <Button type="submit" size="sm" disabled={isBusy || host === '' || fields.name.trim() === ''}>
          {t('common.save')}
        </Button>
        <Button
          variant="secondary"
          size="sm"
          disabled={host === '' || test.isRunning}
          onClick={() => void test.run(host)}
        >
          {test.isRunning ? t('remoteHosts.testing') : t('remoteHosts.test')}
        </Button>
        <Button variant="ghost" size="sm" onClick={close}>
          {t('common.cancel')}
        </Button>
        <TestResult result={test.result} />
      </div>
    </form>
  )
}

/**
 * Takes the promise rather than its value, so that a rejected call passes through to the caller's
 * `tellFailure` and the shown list stays as it was.
 */
async function publish(answer: Promise<readonly RemoteHost[]>): Promise<void> {
  reading.publish(await answer)
}

/**
 * Holds the state of one test at a time. The caller spreads nothing itself: it gets `isRunning`,
 * `result` and `run` in one object.
 */
function useHostTest() {
  const [state, setState] = useState<{ isRunning: boolean; result?: RemoteHostTest }>({ isRunning: false })
  const { t } = useTranslation()
  const run = async (host: string) => {
    // Leaves `result` out on purpose of the new state, which takes the former outcome off the
    // screen while the next test runs.
    setState({ isRunning: true })
    // Stays undefined when the call fails; the failure is then told through `tellFailure`, and the
    // last `setState` ends the running state without a result.
    let result: RemoteHostTest | undefined
    await tellFailure(
      invoke('remoteHost:test', { host }).then((answer) => (result = answer)),
      t('remoteHosts.failed'),
    )
    setState({ isRunning: false, result })
  }
  return { ...state, run }
}

/** What ssh itself says is passed on as it is. */
function TestResult({ result }: { result: RemoteHostTest | undefined }) {
  // Only `refused` shows the message that came with it. Every other result is looked up under
  // `remoteHosts.results`, so a new kind of result needs a text there in each language.
  const { t } = useTranslation()
  return (
    <output className="text-secondary wrap-anywhere text-muted empty:hidden">
      {result && (result.result === 'refused' ? result.message : t(`remoteHosts.results.${result.result}`))}
    </output>
  )
}
