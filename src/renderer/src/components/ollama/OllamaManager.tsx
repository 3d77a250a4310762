/*
 * Manages one server: its installed models, the search for new ones, downloads and uploads. Status
 * and downloads come from one hook and the list of models from another, so either can fail or
 * arrive without the other. The typed text is shared by the search bar, the name check and the
 * explore tab, and the tab is state here because typing, an empty list and a refused download all
 * switch it. Everything that starts a download goes through the same function, and failed ones are
 * read from a store.
 */
import { SMALL_CONTEXT_TOKENS } from '@loomdesk/ipc/constants/ollama'
import type { OllamaModel, OllamaStatus, PullProgress } from '@loomdesk/ipc/areas/ollama'
import { RefreshCw, TriangleAlert, X } from 'lucide-react'
import { useState } from 'react'
import { useWorkbench } from '../../contributions/index.ts'
import { formatModelSize } from '../../i18n/format.ts'
import { i18n, useTranslation } from '../../i18n/index.ts'
import { invoke, isRemoteClient, translateMessage } from '../../ipc/index.ts'
import { tellFailure, useStore } from '../../store/index.ts'
import { SubPage } from '../ui/SubPage.tsx'
import {
  Button,
  Icon,
  IconButton,
  InlineError,
  Skeleton,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
} from '../ui/index.ts'
import { ActivePulls } from './ActivePulls.tsx'
import { ExploreModels } from './ExploreModels.tsx'
import { InstalledModels } from './InstalledModels.tsx'
import { useChosenSource } from './modelSources.ts'
import { ModelSearchBar } from './ModelSearchBar.tsx'
import { NamedModel } from './NamedModel.tsx'
import { useOllamaModels, useOllamaStatus } from './ollamaServers.ts'
import { PermissionHelp } from './PermissionHelp.tsx'
import { failedPulls, forgetFailedPull } from './transfers.ts'
import { UploadModel } from './UploadModel.tsx'

interface OllamaManagerProps {
  providerId: string
  providerName: string
  /** Absent while there is no other server. */
  onBack: (() => void) | undefined
}

/** What is on a server, what of it is in memory, and what is on its way there. */
export function OllamaManager({ providerId, providerName, onBack }: OllamaManagerProps) {
  const { t } = useTranslation()
  const { openView } = useWorkbench()
  // Running and failed downloads are rendered outside the check for status, so they remain visible
  // when the server cannot be reached. The form and the tabs need a status.
  const { status, error, loading, pulls, refresh } = useOllamaStatus(providerId)
  // Undefined until the list has been read. The installed tab shows a placeholder for that, while
  // the other users take an empty list.
  const { models, error: listError, reload } = useOllamaModels(providerId)
  // If the text begins with the host of a source and a slash, that source is used to check the
  // name, whichever one is selected. The explore tab keeps to the selected source.
  const { sources, source, choose } = useChosenSource()
  // Failures are kept for all servers, and only those of this one belong here.
  const failed = useStore(failedPulls).filter((pull) => pull.providerId === providerId)
  const [text, setText] = useState('')
  // The values must match those of the triggers and contents below: 'installed', 'explore' and
  // 'upload'. The last is reached only where the application itself runs, as both ways to it are
  // hidden from a remote client.
  const [tab, setTab] = useState('installed')

  // Copied names often begin with where they come from.
  const named = sources.find(({ host }) => host !== '' && text.trim().startsWith(`${host}/`)) ?? source
  // Serves the name field, the explore tab and the retry of a failure. The text is cleared only
  // after the request has succeeded, so a refused name stays in the field and can be corrected.
  const pull = (model: string) =>
    void tellFailure(
      invoke('ollama:pull', { providerId, model }).then(() => setText('')),
      t('ollama.notDownloaded', { name: model }),
    )
  const cancel = (model: string) =>
    void tellFailure(invoke('ollama:cancelPull', { providerId, model }), t('ollama.notCancelled'))
  return (
    <SubPage
      title={providerName}
      hint={status && describeServer(status, models)}
      back={t('models.allServers')}
      onBack={onBack}
      action={<IconButton icon={RefreshCw} label={t('ollama.refresh')} onClick={() => void refresh()} />}
    >
      {loading && <Skeleton className="h-40" />}
      {error !== null && (
        <InlineError
          className="rounded-block border border-error/40 bg-error/6 px-3 py-2.5"
          onRetry={refresh}
          action={
            <Button
              size="sm"
              variant="secondary"
              onClick={() => openView('settings', { section: 'providers', item: providerId })}
            >
              {t('ollama.serverSettings')}
            </Button>
          }
        >
          <p className="font-medium">{t('ollama.offline')}</p>
          <p className="text-secondary text-muted">{error}</p>
        </InlineError>
      )}
      <ActivePulls pulls={pulls} onCancelPull={cancel} />
      {failed.map((failure) => (
        <FailedPull
          key={failure.model}
          failure={failure}
          baseUrl={status?.baseUrl}
          onRetry={() => pull(failure.model)}
          onGoToUpload={() => setTab('upload')}
        />
      ))}
      {status && (
        <>
          {models && <SmallWindow models={models} />}
          {/* Its button is pressed with Enter. */}
          <form noValidate onSubmit={(event) => event.preventDefault()} className="flex flex-col gap-2">
            <ModelSearchBar
              sources={sources}
              source={source}
              onSourceChange={choose}
              text={text}
              onTextChange={(typed) => {
                // The text is stored as typed, with its spaces. Trimming happens where it is
                // compared, or else a space could not be typed between two words.
                setText(typed)
                // Typing words brings up the results. Clearing the field leaves the tab where it
                // is, so the page does not jump.
                if (typed.trim() !== '') setTab('explore')
              }}
            />
            {named && <NamedModel source={named} name={text} models={models ?? []} pulls={pulls} onPull={pull} />}
          </form>
          <Tabs value={tab} onValueChange={setTab}>
            <TabsList aria-label={providerName}>
              <TabsTrigger value="installed">
                {t('ollama.installed')}
                <span className="font-normal text-muted tabular-nums">{status.modelCount}</span>
              </TabsTrigger>
              <TabsTrigger value="explore">{t('ollama.explore')}</TabsTrigger>
              {/* The files lie on the computer where the application runs. */}
              {!isRemoteClient && <TabsTrigger value="upload">{t('ollama.upload')}</TabsTrigger>}
            </TabsList>
            <TabsContent value="installed" className="pt-4">
              {listError !== null && <InlineError onRetry={reload}>{listError}</InlineError>}
              {!models && listError === null && <Skeleton className="h-40" />}
              {models && (
                <InstalledModels
                  providerId={providerId}
                  models={models}
                  onReload={reload}
                  onExplore={() => setTab('explore')}
                />
              )}
            </TabsContent>
            <TabsContent value="explore" className="pt-4">
              <ExploreModels
                source={source}
                query={text}
                models={models ?? []}
                pulls={pulls}
                onPull={pull}
                onChoose={setText}
              />
            </TabsContent>
            <TabsContent value="upload" className="pt-4">
              <UploadModel providerId={providerId} />
            </TabsContent>
          </Tabs>
        </>
      )}
    </SubPage>
  )
}

/**
 * The list defaults to empty, so version and address can be shown before the models are known.
 */
function describeServer({ version, baseUrl }: OllamaStatus, models: readonly OllamaModel[] = []): string {
  // A model that is not in memory counts as 0. Two loaded models with 4 GB and 2 GB and a third
  // that is not loaded add up to 6 GB.
  const bytes = models.reduce((sum, { loaded }) => sum + (loaded?.vramBytes ?? 0), 0)
  // Becomes false when nothing is loaded, and the filter below then drops it together with its
  // separator. Uses i18n directly, as this is a plain function where a hook may not be called.
  const memory = bytes > 0 && i18n.t('ollama.memory', { size: formatModelSize(bytes) })
  return [`Ollama ${version}`, baseUrl, memory].filter(Boolean).join(' · ')
}

/** A server says how much a model may read only once it is in memory. */
function SmallWindow({ models }: { models: readonly OllamaModel[] }) {
  const { t } = useTranslation()
  // Filters and maps in one pass: a number is kept, and an empty array adds nothing. A model that
  // holds 2,048 tokens and is given 2,048 is not counted, since 2,048 is not below the smaller of
  // the two limits. An unknown contextLength becomes Infinity and leaves the constant alone to
  // decide.
  const windows = models.flatMap(({ loaded, contextLength = Infinity }) => {
    // Undefined for a model that is not in memory, which therefore never causes the warning.
    const given = loaded?.contextLength
    // A model that cannot hold more gets no more, whatever the server is told.
    return given !== undefined && given < Math.min(SMALL_CONTEXT_TOKENS, contextLength) ? given : []
  })
  // Has to come before the minimum below, which would be Infinity for an empty list.
  if (windows.length === 0) return null
  // One notice stands for all affected models and names the smallest window among them.
  return (
    <div className="flex gap-2 rounded-block border border-warning/50 bg-surface px-3 py-2.5">
      <Icon icon={TriangleAlert} className="mt-0.5 text-warning" />
      <div className="min-w-0 text-pretty">
        <p className="font-medium">{t('ollama.smallWindow', { tokens: Math.min(...windows) })}</p>
        <p className="text-secondary text-muted">
          {t('ollama.smallWindowHint')} <code className="font-mono wrap-anywhere">OLLAMA_CONTEXT_LENGTH=32768</code>
        </p>
      </div>
    </div>
  )
}

interface FailedPullProps {
  failure: PullProgress
  /**
   * Undefined while the server has no status. The help for permissions needs the address and is
   * left out then.
   */
  baseUrl: string | undefined
  onRetry(): void
  onGoToUpload(): void
}

/** Registries refuse with these words those whom they do not know. */
const REFUSED_KEY = /\b40[13]\b|unauthori[sz]ed|forbidden|denied|restricted|gated/i

function FailedPull({ failure, baseUrl, onRetry, onGoToUpload }: FailedPullProps) {
  const { t } = useTranslation()
  // A failure without a text becomes '', which does not match REFUSED_KEY, so no help with
  // permissions appears.
  const { model, error = '' } = failure
  // The pattern is tested on the raw error and not on the translated message, as its English words
  // would be missing in another language. It takes 401 and 403 only as separate numbers, but finds
  // the words anywhere and in any case: 'Access DENIED' matches, 'timeout' does not.
  return (
    <>
      <InlineError
        onRetry={onRetry}
        action={<IconButton icon={X} size="sm" label={t('common.dismiss')} onClick={() => forgetFailedPull(failure)} />}
      >
        {t('ollama.notDownloaded', { name: model })}: {translateMessage(error)}
      </InlineError>
      {baseUrl !== undefined && REFUSED_KEY.test(error) && !isRemoteClient && (
        <PermissionHelp baseUrl={baseUrl} onGoToUpload={onGoToUpload} />
      )}
    </>
  )
}
