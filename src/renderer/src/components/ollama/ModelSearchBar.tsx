/*
 * Renders the field for a model's name or search words, the choice of a source and the button for
 * editing the sources. Text and source belong to the caller and come back through the callbacks;
 * only the open state of the editing dialog is kept here. When the sources change in that dialog,
 * the bar checks whether the chosen one is still usable.
 */
import type { ModelSource } from '@loomdesk/ipc/areas/ollama'
import { Library } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { IconButton, SearchInput, Select } from '../ui/index.ts'
import { SourcesModal } from './SourcesModal.tsx'

interface ModelSearchBarProps {
  /** The sources that the person has not hidden. */
  sources: readonly ModelSource[]
  /**
   * If undefined, the selection is left out and the field asks for words, as it does for a source
   * that can be searched.
   */
  source: ModelSource | undefined
  /**
   * Null gives up the choice, which the bar sends when the current source no longer stands among
   * the visible ones.
   */
  onSourceChange(id: string | null): void
  text: string
  onTextChange(text: string): void
}

/** Takes the name of a model, or words where the source can be searched. */
export function ModelSearchBar(props: ModelSearchBarProps) {
  const { sources, source, onSourceChange, text, onTextChange } = props
  const { t } = useTranslation()
  // The dialog is mounted only while this is true, so each opening starts with fresh state.
  const [isEditing, setEditing] = useState(false)
  return (
    <div className="flex flex-wrap items-center gap-2">
      <SearchInput
        label={t(source?.search === 'none' ? 'ollama.typeName' : 'ollama.typeWords')}
        className="min-w-0 flex-1 basis-60 max-sm:basis-full"
        spellCheck={false}
        autoCapitalize="off"
        autoComplete="off"
        value={text}
        onChange={(event) => onTextChange(event.target.value)}
      />
      <div className="flex min-w-0 items-center gap-1 max-sm:flex-1">
        {source && (
          <Select
            aria-label={t('ollama.source')}
            value={source.id}
            options={sources.map(({ id, name }) => ({ value: id, label: name }))}
            onChange={(event) => onSourceChange(event.target.value)}
            className="max-w-44 min-w-0 max-sm:max-w-none max-sm:flex-1"
          />
        )}
        <IconButton icon={Library} label={t('ollama.sources')} onClick={() => setEditing(true)} />
      </div>
      {isEditing && (
        <SourcesModal
          onClose={() => setEditing(false)}
          onChange={(all) => {
            // Forgets a chosen source that was removed or hidden.
            if (!all.some(({ id, hidden }) => id === source?.id && !hidden)) onSourceChange(null)
          }}
        />
      )}
    </div>
  )
}
