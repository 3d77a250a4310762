/*
 * Lists the saved designs and lets a person copy, delete, rescope or make each the default. The
 * rows come from one shared reading. Each change runs through `change`, which sends the request,
 * reads the list again and leaves a failure to be shown below the rows. Requests that alter a
 * design carry the digest from that list, so the list has to be fresh before the next one.
 */
import type { DesignItem, DesignScopeKind } from '@loomdesk/ipc/areas/artifacts'
import { ARTIFACT_UI_ACTIONS } from '@loomdesk/ipc/constants/artifacts'
import { Copy, Ellipsis, Star, StarOff, Trash2 } from 'lucide-react'
import { useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { useStore } from '../../store/index.ts'
import {
  ConfirmModal,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
  IconButton,
  InlineError,
  Select,
  useAttempt,
} from '../ui/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { describeUnreadable, designsOf } from './artifactFolder.ts'
import { designScopeLabel } from './designScopeLabel.ts'

const { designsSettings } = ARTIFACT_UI_ACTIONS
/**
 * An empty scope, for designs not bound to a session or project. It stands outside the component
 * so that each render passes the same object.
 */
const everywhere = {}

/** The saved designs, and where each can be the default. */
export function DesignsCard() {
  const { t } = useTranslation()
  const { ask, openDialog } = useWorkbench()
  const reading = designsOf(everywhere)
  const { value, error: unread } = useStore(reading)
  const { isBusy, error, attempt } = useAttempt()
  // One attempt covers the request and the reload, so `isBusy` keeps the scope selects disabled
  // until the new list is there.
  const change = (work: () => Promise<unknown>) =>
    attempt(async () => {
      // The list is read again after a failure too. If a design was changed elsewhere meanwhile,
      // the next try then starts from its present state. The failure itself still reaches
      // `attempt`.
      try {
        await work()
      } finally {
        await reading.reload()
      }
    })

  // Sends the id without a digest, unlike the changes below, since the copied design itself is
  // left as it is.
  const copy = async ({ id, name }: DesignItem) => {
    const chosen = await ask({
      title: t('designs.copyTitle'),
      label: t('designs.copyName'),
      initialValue: t('designs.copyInitial', { name }),
      confirmLabel: t('designs.copy'),
    })
    // Nothing is sent when the question was cancelled or the name is blank.
    if (!chosen?.trim()) return
    await change(() => invoke(designsSettings.copy.channel, { designId: id, name: chosen.trim() }))
  }
  // Choosing the scope that the design already has ends at the comparison, without a request or a
  // reload.
  const setScope = (design: DesignItem, scope: DesignScopeKind) =>
    scope === design.scope.kind || change(() => invoke(designsSettings.setScope.channel, { ...refer(design), scope }))
  // Asks for the opposite of what the list says: a default design sends false, any other true.
  const setDefault = (design: DesignItem) =>
    change(() => invoke(designsSettings.setDefault.channel, { ...refer(design), isDefault: !design.isDefault }))
  const remove = (design: DesignItem) =>
    openDialog(DeleteDesignDialog, {
      name: design.name,
      // The dialog does not wait for the request. A failure therefore appears in the card and not
      // in the dialog.
      onDelete: () => void change(() => invoke(designsSettings.delete.channel, refer(design))),
    })

  // Until the first answer `value` is undefined and the hint is shown; the text for no designs
  // needs a list that was read and is empty. Each select shows the scope from the list, so a new
  // choice stands after the reload, and after a failure the old one remains. Files that cannot be
  // read are named below the rows and do not hide the readable designs.
  return (
    <SectionCard title={t('designs.name')}>
      <p className="text-pretty text-muted">{value?.designs.length === 0 ? t('designs.none') : t('designs.hint')}</p>
      {value && value.designs.length > 0 && (
        <ul className="flex flex-col gap-1">
          {value.designs.map((design) => (
            <li key={design.id} className="flex min-h-control items-center gap-2">
              <span className="min-w-0 flex-1 truncate" title={design.name}>
                {design.name}
              </span>
              {design.isDefault && <span className="text-secondary text-muted">{t('designs.isDefault')}</span>}
              <Select
                aria-label={t('designs.scope', { name: design.name })}
                disabled={isBusy}
                value={design.scope.kind}
                options={design.availableScopes.map((kind) => ({ value: kind, label: designScopeLabel(t, kind) }))}
                onChange={({ target }) => void setScope(design, target.value as DesignScopeKind)}
              />
              <DropdownMenu>
                <DropdownMenuTrigger asChild>
                  <IconButton icon={Ellipsis} label={t('designs.menu', { name: design.name })} />
                </DropdownMenuTrigger>
                <DropdownMenuContent align="end">
                  <DropdownMenuItem icon={design.isDefault ? StarOff : Star} onSelect={() => void setDefault(design)}>
                    {design.isDefault ? t('designs.unsetDefault') : t('designs.setDefault')}
                  </DropdownMenuItem>
                  <DropdownMenuItem asks icon={Copy} onSelect={() => void copy(design)}>
                    {t('designs.copy')}
                  </DropdownMenuItem>
                  <DropdownMenuSeparator />
                  <DropdownMenuItem danger icon={Trash2} onSelect={() => remove(design)}>
                    {t('documents.delete')}
                  </DropdownMenuItem>
                </DropdownMenuContent>
              </DropdownMenu>
            </li>
          ))}
        </ul>
      )}
      {value?.invalid.map((file) => (
        <InlineError key={file.fileName}>{describeUnreadable(file)}</InlineError>
      ))}
      {(error ?? unread) && <InlineError>{error ?? unread}</InlineError>}
    </SectionCard>
  )
}

/**
 * Has just the name and a callback, so the digest to send is the one of the row from which the
 * dialog was opened.
 */
function DeleteDesignDialog({ name, onDelete, onClose }: { name: string; onDelete(): void; onClose(): void }) {
  const { t } = useTranslation()
  return (
    <ConfirmModal
      open
      destructive
      onOpenChange={onClose}
      title={t('documents.deleteTitle', { name })}
      description={t('designs.deleteConfirm')}
      confirmLabel={t('documents.delete')}
      cancelLabel={t('common.cancel')}
      onConfirm={onDelete}
    />
  )
}

/**
 * Names a design together with the digest it had when the list was read. As a `const` it may stand
 * below its users, because they call it on a click, when the module has long been evaluated.
 */
const refer = ({ id, digest }: DesignItem) => ({ designId: id, expectedDigest: digest })
