import type { ModelContextResolution } from '@loomdesk/ipc'
import { Eye, EyeOff, Pencil, RefreshCw, Search } from 'lucide-react'
import { useDeferredValue, useRef, useState, type SubmitEvent } from 'react'
import { formatTokens } from '../../i18n/format.ts'
import { i18n, useTranslation } from '../../i18n/index.ts'
import { Button, cn, Field, Icon, IconButton, InlineError, Input, Skeleton } from '../ui/index.ts'
import { matchesSearch } from './matchesSearch.ts'
import { useProviderModels } from './useProviderModels.ts'

/** Which of a provider's models the pickers offer, under which names, and how much fits into each. */
export function ProviderModelList({ providerId }: { providerId: string }) {
  const { t } = useTranslation()
  const { cache, hidden, error, setHidden, setAlias, setContext, refresh } = useProviderModels(providerId)
  const [isRefreshing, setRefreshing] = useState(false)
  const [search, setSearch] = useState('')
  const wanted = useDeferredValue(search)
  const hiddenIds = new Set(hidden)
  const matches = cache?.models.filter((id) =>
    matchesSearch(wanted, id, own(cache.aliases, id), own(cache.displayNames, id)),
  )
  const refreshNow = async () => {
    setRefreshing(true)
    await refresh()
    setRefreshing(false)
  }
  return (
    <div>
      {/* Stays in view, and with it what went wrong with a row far below. */}
      <div className="sticky top-0 z-10 -mx-4 flex flex-col gap-2 border-b border-border bg-surface px-4 pb-3">
        <div className="flex items-center gap-2">
          <div className="relative flex-1">
            <Icon icon={Search} className="pointer-events-none absolute inset-y-0 left-2 my-auto text-subtle" />
            <Input
              type="search"
              aria-label={t('settings.searchModels')}
              placeholder={t('settings.searchModels')}
              value={search}
              onChange={(event) => setSearch(event.target.value)}
              className="pl-8"
            />
          </div>
          <IconButton icon={RefreshCw} label={t('settings.refreshModels')} onClick={refreshNow} />
        </div>
        <output className="text-secondary text-muted">
          {isRefreshing
            ? t('settings.refreshing')
            : cache &&
              describeList(t('settings.providerModelsCount', { count: cache.models.length }), cache.refreshedAt)}
        </output>
        {error && <InlineError>{error}</InlineError>}
      </div>
      {!cache && !error && <Skeleton className="mt-3 h-40" />}
      {cache && matches?.length === 0 && (
        <p className="pt-3 text-muted">
          {t(cache.models.length > 0 ? 'settings.noModelMatches' : 'settings.noModels')}
        </p>
      )}
      <ul className="-mb-3">
        {matches?.map((id) => (
          <ModelRow
            key={id}
            id={id}
            alias={own(cache?.aliases, id)}
            reportedName={own(cache?.displayNames, id)}
            context={own(cache?.contexts, id)}
            isHidden={hiddenIds.has(id)}
            onHide={(isHidden) => void setHidden(id, isHidden)}
            onRename={(alias) => setAlias(id, alias)}
            onSetContext={(tokens) => setContext(id, tokens)}
          />
        ))}
      </ul>
    </div>
  )
}

interface ModelRowProps {
  id: string
  alias?: string
  reportedName?: string
  context?: ModelContextResolution
  isHidden: boolean
  onHide(isHidden: boolean): void
  /** Both answer whether it was stored. */
  onRename(alias: string): Promise<boolean>
  onSetContext(tokens: number | null): Promise<boolean>
}

function ModelRow({ isHidden, onHide, ...model }: ModelRowProps) {
  const { t } = useTranslation()
  const { id, alias, reportedName, context } = model
  const [isEditing, setEditing] = useState(false)
  const pencil = useRef<HTMLButtonElement>(null)
  const name = alias ?? reportedName ?? id
  return (
    // Hundreds of rows are as quick as those in view.
    <li className="-mx-2 border-b border-border px-2 py-1 [contain-intrinsic-size:auto_45px] [content-visibility:auto] last:border-b-0">
      <div className="flex items-center gap-2">
        <IconButton
          icon={isHidden ? EyeOff : Eye}
          label={t(isHidden ? 'settings.showModel' : 'settings.hideModel', { name })}
          onClick={() => onHide(!isHidden)}
        />
        <div className={cn('min-w-0 flex-1 py-0.5', isHidden && 'text-subtle')}>
          <div className="truncate">{name}</div>
          {name !== id && <div className="truncate font-mono text-meta text-subtle">{id}</div>}
        </div>
        {context?.contextWindow !== undefined && (
          <span className="text-secondary text-muted tabular-nums">{formatTokens(context.contextWindow)}</span>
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
}

type ModelEditorProps = Omit<ModelRowProps, 'isHidden' | 'onHide'> & { onClose(): void }

function ModelEditor({ id, alias = '', reportedName, context, onRename, onSetContext, onClose }: ModelEditorProps) {
  const { t } = useTranslation()
  const [name, setName] = useState(alias)
  const [tokens, setTokens] = useState(String(context?.manualContextWindow ?? ''))
  const [isInvalid, setInvalid] = useState(false)
  const save = async (event: SubmitEvent) => {
    event.preventDefault()
    const contextWindow = readTokens(tokens)
    setInvalid(contextWindow === undefined)
    if (contextWindow === undefined) return
    const manual = context?.manualContextWindow ?? null
    // Typing what holds anyway would pin it, and later corrections of the provider would be missed.
    const isNewContext = contextWindow !== manual && (manual !== null || contextWindow !== context?.contextWindow)
    const isStored =
      (name.trim() === alias || (await onRename(name))) && (!isNewContext || (await onSetContext(contextWindow)))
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
      className="grid gap-3 py-3 sm:grid-cols-2"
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
          placeholder={context?.reportedContextWindow?.toString() ?? context?.contextWindow?.toString()}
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

function describeList(count: string, refreshedAt: number | undefined): string {
  if (refreshedAt === undefined) return count
  const time = new Date(refreshedAt).toLocaleString(i18n.language, { dateStyle: 'medium', timeStyle: 'short' })
  return `${count} · ${time}`
}

/** Models are named by others, also "constructor". */
function own<Value>(record: Readonly<Record<string, Value>> | undefined, id: string): Value | undefined {
  return record && Object.hasOwn(record, id) ? record[id] : undefined
}
