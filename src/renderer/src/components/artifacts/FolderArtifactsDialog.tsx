/*
 * Shows the artifacts of one folder in a modal with a search field and hands the chosen one to the
 * opener. The list comes from the shared folder store for the view, while the dialog itself holds
 * only the query and filters by title at each render. A click closes the dialog first and then
 * passes on a target built from that row.
 */
import type { ArtifactScope, PanelTarget } from '@loomdesk/ipc/areas/artifacts'
import { useState } from 'react'
import type { DialogProps } from '../../contributions/index.ts'
import { formatWhen } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'
import { InlineError, ListRow, Modal, SearchInput } from '../ui/index.ts'
import { artifactFolderOf } from './artifactFolder.ts'

interface FolderArtifactsDialogProps extends DialogProps {
  view: ArtifactScope
  onOpen(target: PanelTarget): void
}

/** More are found by their names. */
const MAX_SHOWN = 100

/** Every artifact of the folder, whoever has it. */
export function FolderArtifactsDialog({ view, onOpen, onClose }: FolderArtifactsDialogProps) {
  const { t } = useTranslation()
  const { value, error } = useStore(artifactFolderOf(view))
  const [query, setQuery] = useState('')
  const wanted = query.trim().toLowerCase()
  // Until the folder has been read this is empty, which is why "nothing found" also waits for
  // value. A blank query matches each title. The filter runs before the cut to MAX_SHOWN, so
  // typing "sales" still finds a title that stands at place 150.
  const found = (value?.artifacts ?? []).filter(({ title }) => title.toLowerCase().includes(wanted))
  return (
    <Modal open onOpenChange={onClose} title={t('artifacts.listFolder')}>
      <SearchInput
        data-autofocus
        label={t('artifacts.search')}
        value={query}
        onChange={(event) => setQuery(event.target.value)}
      />
      {error !== null && <InlineError className="pt-3">{error}</InlineError>}
      {value && found.length === 0 && <p className="pt-3 text-muted">{t('common.nothingFound')}</p>}
      <ul className="-mx-2 pt-2">
        {found.slice(0, MAX_SHOWN).map(({ id, title, openAs, modifiedAt }) => (
          <li key={id}>
            <ListRow
              onClick={() => {
                onClose()
                // The scope is the artifact's own openAs and not view, as the list can hold
                // artifacts opened under different scopes.
                onOpen({ kind: 'artifact', scope: openAs, artifactId: id, name: title })
              }}
            >
              <span className="min-w-0 flex-1 truncate">{showHiddenCharacters(title)}</span>
              <time className="text-secondary text-subtle tabular-nums">{formatWhen(Date.parse(modifiedAt))}</time>
            </ListRow>
          </li>
        ))}
      </ul>
    </Modal>
  )
}
