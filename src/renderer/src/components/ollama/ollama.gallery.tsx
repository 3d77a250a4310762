/*
 * Shows the components for local models in fixed states, with no server needed. The default export
 * pairs answers, which reply to the IPC channels, with examples, which render the components. Some
 * examples receive their data as props, while others ask for it by an id, and that id selects the
 * reply: the provider 'gone' fails and the session 'loading' has a model on its way. Changing such
 * an id on one side only would quietly turn the example into a different state.
 */
import type { ModelSource, OllamaModel, OllamaStatus, PullProgress } from '@loomdesk/ipc/areas/ollama'
import type { ProviderSummary } from '@loomdesk/ipc/areas/provider'
import type { Gallery } from '../../gallery/gallery.ts'
import { ActivePulls } from './ActivePulls.tsx'
import { LoadingLine } from './LoadingLine.tsx'
import { ModelsOverview } from './ModelsOverview.tsx'
import { NameCheck } from './NameCheck.tsx'
import { OllamaManager } from './OllamaManager.tsx'
import { PermissionHelp } from './PermissionHelp.tsx'
import { UploadRow } from './UploadRow.tsx'

/**
 * Decimal, 10^9 and not 2^30 bytes, so 4.9 * GB is 4,900,000,000 bytes.
 */
const GB = 1e9

/**
 * Each entry differs in what it has or lacks: the first is loaded into memory, the second has no
 * tools, the third has empty details, the fourth runs on a remote host and is only 384 bytes, and
 * the last has a very long name and no context length. Keep these differences when editing, as
 * they are what the examples make visible.
 */
const models: OllamaModel[] = [
  {
    name: 'qwen3:8b',
    sizeBytes: 4.9 * GB,
    details: { parameterSize: '8.2B', quantizationLevel: 'Q4_K_M' },
    contextLength: 40_960,
    capabilities: ['completion', 'tools', 'thinking'],
    loaded: { vramBytes: 5.6 * GB, contextLength: 4_096, expiresAt: '2027-01-01T10:05:00Z' },
  },
  {
    name: 'gemma:2b',
    sizeBytes: 1.6 * GB,
    details: { parameterSize: '3B', quantizationLevel: 'Q4_0' },
    contextLength: 8_192,
    capabilities: ['completion'],
  },
  { name: 'phi:latest', sizeBytes: 1.6 * GB, details: {}, contextLength: 2_048, capabilities: ['tools'] },
  { name: 'gpt-oss:120b-cloud', sizeBytes: 384, details: {}, capabilities: ['tools'], remoteHost: 'ollama.com' },
  {
    name: 'hf.co/a-team-with-a-long-name/Translations-Of-Old-Letters-Instruct-2027-GGUF:Q4_K_M',
    sizeBytes: 18 * GB,
    details: { parameterSize: '30.5B', quantizationLevel: 'Q4_K_M' },
    capabilities: ['completion', 'tools'],
  },
]

/**
 * One percent is 0.18 GB of the 18 GB total, so bytes and percent agree: 40 gives 7.2 GB of 18 GB.
 * The fields are spread last and win over the defaults, but nothing is recalculated from them; the
 * sample with totalBytes 0 therefore passes 0 percent too. The upload rows reuse this builder and
 * set a phase of their own.
 */
const pull = (model: string, percent: number, fields: Partial<PullProgress> = {}): PullProgress => ({
  providerId: 'workstation',
  model,
  phase: 'downloading',
  completedBytes: percent * 0.18 * GB,
  totalBytes: 18 * GB,
  percent,
  ...fields,
})

/**
 * modelCount follows the list above, but loadedCount is a plain number. It has to be changed by
 * hand when another entry there gets a loaded field.
 */
const statusOf = (providerId: string): OllamaStatus => ({
  providerId,
  baseUrl: 'http://workstation:11434',
  version: '0.14.2',
  modelCount: models.length,
  loadedCount: 1,
})

/**
 * The cast lets three fields pass for a whole ProviderSummary. A component that starts to read
 * another field gets undefined here, and the compiler does not warn.
 */
const server = (id: string, name: string) => ({ id, name, type: 'ollama' }) as ProviderSummary

/**
 * Both are visible, so useChosenSource offers both and falls back to the first when no remembered
 * id matches. An empty host on the first and 'hf.co' on the second cover a source with and without
 * one.
 */
const sources: ModelSource[] = [
  { id: 'ollama', name: 'Ollama', host: '', search: 'none', builtin: true, hidden: false },
  { id: 'huggingface', name: 'Hugging Face', host: 'hf.co', search: 'huggingface', builtin: true, hidden: false },
]

/**
 * Fills the callbacks that the components require, so clicking in an example that uses it has no
 * effect beyond the component itself.
 */
const nothing = () => {}

/**
 * An answer is either a plain value or a function of the request, which is needed where the reply
 * depends on who asks. Checking with satisfies reports a wrong shape without widening the type of
 * the object.
 */
export default {
  title: 'Local models',
  answers: {
    'ollama:status'({ providerId }) {
      // Any id but 'gone' gets a working status, so a new example can use an id of its own. The
      // throw below plays the unreachable server, both among several servers and alone.
      if (providerId !== 'gone') return statusOf(providerId)
      throw new Error('http://attic:11434 does not answer (connection refused).')
    },
    'ollama:list': models,
    'ollama:pulls': [pull('qwen3:32b', 40)],
    'ollama:uploads': [],
    'ollama:sources': sources,
    'ollama:catalog': [
      { name: 'qwen3:4b', source: 'saved', description: 'Small and quick, for simple tasks', sizeLabel: '~2.5 GB' },
    ],
    'ollama:loading': ({ sessionId }) =>
      sessionId === 'loading' ? { model: 'qwen3:8b', providerName: 'Workstation', startedAt: Date.now() } : null,
  },
  examples: {
    'No server': <ModelsOverview servers={[]} onSelectProvider={nothing} onAddServer={nothing} />,
    'Several servers': (
      <div className="flex flex-col gap-4">
        <ModelsOverview
          servers={[server('workstation', 'Workstation'), server('gone', 'Attic')]}
          onSelectProvider={nothing}
          onAddServer={nothing}
        />
      </div>
    ),
    'One server': (
      <div className="flex flex-col gap-4">
        <OllamaManager providerId="workstation" providerName="Workstation" onBack={nothing} />
      </div>
    ),
    'A server that does not answer': (
      <div className="flex flex-col gap-4">
        <OllamaManager providerId="gone" providerName="Attic" onBack={undefined} />
      </div>
    ),
    Downloads: (
      <ActivePulls
        pulls={[
          pull('qwen3:32b', 40),
          pull('gpt-oss:120b', 100, { phase: 'verifying' }),
          pull('llama3.1:8b', 0, { phase: 'manifest', totalBytes: 0, isWaiting: true }),
        ]}
        onCancelPull={nothing}
      />
    ),
    Uploads: (
      <div className="flex flex-col gap-4">
        <UploadRow providerId="workstation" upload={{ ...pull('letters', 62), phase: 'uploading' }} />
        <UploadRow
          providerId="workstation"
          upload={{ ...pull('letters-2', 100), phase: 'error', error: 'The server answered 400: digest mismatch' }}
        />
        <UploadRow providerId="workstation" upload={{ ...pull('letters-3', 100), phase: 'done' }} />
      </div>
    ),
    'Names that are checked': (
      <div className="flex flex-col gap-2">
        <NameCheck check={{ kind: 'checking' }} />
        <NameCheck
          check={{
            kind: 'known',
            exists: true,
            fullName: 'qwen3:8b',
            registryHost: 'registry.ollama.ai',
            sizeBytes: 5 * GB,
          }}
        />
        <NameCheck check={{ kind: 'known', exists: false, fullName: 'qwen33', registryHost: 'registry.ollama.ai' }} />
        <NameCheck
          check={{ kind: 'unavailable', message: 'Cannot reach registry.ollama.ai to check "qwen3" (ENOTFOUND).' }}
        />
      </div>
    ),
    'A server that the registry does not know': (
      <PermissionHelp baseUrl="http://workstation:11434" onGoToUpload={nothing} />
    ),
    'A model that loads': <LoadingLine sessionId="loading" />,
  },
} satisfies Gallery
