import type { ModelContextResolution } from '@loomdesk/ipc/areas/provider'
import { Eye, EyeOff, Pencil } from 'lucide-react'
import { memo, useRef, useState, type SubmitEvent } from 'react'
import { formatTokens } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { Button, cn, Field, IconButton, Input } from '../ui/index.ts'
import type { ProviderModels } from './providerModels.ts'

interface ModelRowProps extends Partial<ModelContextResolution> {
  models: ProviderModels
  id: string
  alias?: string
  reportedName?: string
  isHidden: boolean
}

/** One model. It is drawn again only when something about it has changed, so its properties are plain values. */
export const ModelRow = memo(function ModelRow({ isHidden, ...model }: ModelRowProps) {
  const { t } = useTranslation()
  const { models, id, alias, reportedName, contextWindow } = model
  const [isEditing, setEditing] = useState(false)
  const pencil = useRef<HTMLButtonElement>(null)
  const name = alias ?? reportedName ?? id
  return (
    // Hundreds of rows are as quick as those in view.
    <li className="-mx-4 border-b border-border py-1 pr-4 pl-2.5 [contain-intrinsic-size:auto_45px] [content-visibility:auto] last:border-b-0">
      <div className="flex items-center gap-2">
        <IconButton
          icon={isHidden ? EyeOff : Eye}
          label={t(isHidden ? 'settings.showModel' : 'settings.hideModel', { name })}
          onClick={() => void models.setHidden(id, !isHidden)}
        />
        <div className={cn('min-w-0 flex-1 py-0.5', isHidden && 'text-subtle')}>
          <div className="truncate">{name}</div>
          {name !== id && <div className="truncate font-mono text-meta text-subtle">{id}</div>}
        </div>
        {contextWindow !== undefined && (
          <span className="text-secondary text-muted tabular-nums">{formatTokens(contextWindow)}</span>
        )}
        <IconButton
          ref={pencil}
          icon={Pencil}
          label={t('settings.editModel', { name })}
          aria-expanded={isEditing}
          onClick={() => setEditing(!isEditing)}
        />
      </div>
      {isEditing && (
        <ModelEditor
          {...model}
          onClose={() => {
            setEditing(false)
            pencil.current?.focus()
          }}
        />
      )}
    </li>
  )
})

type ModelEditorProps = Omit<ModelRowProps, 'isHidden'> & { onClose(): void }

function ModelEditor({ models, id, alias = '', reportedName, onClose, ...context }: ModelEditorProps) {
  const { t } = useTranslation()
  const [name, setName] = useState(alias)
  const [tokens, setTokens] = useState(String(context.manualContextWindow ?? ''))
  const [isInvalid, setInvalid] = useState(false)
  const save = async (event: SubmitEvent) => {
    event.preventDefault()
    const contextWindow = readTokens(tokens)
    setInvalid(contextWindow === undefined)
    if (contextWindow === undefined) return
    const manual = context.manualContextWindow ?? null
    // Typing what holds anyway would pin it, and later corrections of the provider would be missed.
    const isNewContext = contextWindow !== manual && (manual !== null || contextWindow !== context.contextWindow)
    const isStored =
      (name.trim() === alias || (await models.setAlias(id, name))) &&
      (!isNewContext || (await models.setContext(id, contextWindow)))
    if (isStored) onClose()
  }
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- Escape leaves its fields
    <form
      noValidate
      onSubmit={save}
      onKeyDown={(event) => {
        if (event.key === 'Escape') onClose()
      }}
      className="grid gap-3 py-3 pl-1.5 sm:grid-cols-2"
    >
      <Field label={t('settings.modelName')} hint={t('settings.modelNameHint')}>
        <Input
          ref={takeFocus}
          placeholder={reportedName ?? id}
          value={name}
          onChange={(event) => setName(event.target.value)}
        />
      </Field>
      <Field
        label={t('settings.modelContext')}
        hint={t('settings.modelContextHint')}
        error={isInvalid ? t('settings.modelContextInvalid') : undefined}
      >
        <Input
          inputMode="numeric"
          placeholder={context.reportedContextWindow?.toString() ?? context.contextWindow?.toString()}
          value={tokens}
          onChange={(event) => setTokens(event.target.value)}
        />
      </Field>
      <div className="flex gap-2 sm:col-span-2">
        <Button type="submit" size="sm">
          {t('common.save')}
        </Button>
        <Button variant="ghost" size="sm" onClick={onClose}>
          {t('common.cancel')}
        </Button>
      </div>
    </form>
  )
}

function takeFocus(element: HTMLElement | null) {
  element?.focus()
}

/** Null for an empty text, and nothing for what is no number of tokens. */
function readTokens(text: string): number | null | undefined {
  if (text.trim() === '') return null
  const tokens = Number(text)
  return Number.isSafeInteger(tokens) && tokens > 0 ? tokens : undefined
}
